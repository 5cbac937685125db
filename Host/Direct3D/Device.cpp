#include "Host/Direct3D/Device.h"
#include "Host/Direct3D/HostD3d.h"

#include <algorithm>
#include <atomic>
#include <mutex>

// The failures that tests have requested. `s_hasFailures` avoids taking the lock while there are none.
struct TestFailure { std::string method; HRESULT result; u32 times; };
static std::atomic<bool> s_hasFailures;
static std::vector<TestFailure> s_failures;
static std::mutex s_failuresLock;

void HostD3dFail(const char* method, HRESULT result, u32 times) {
    std::lock_guard guard(s_failuresLock);
    s_failures.push_back({method, result, times});
    s_hasFailures = true;
}

// Returns the error that a test has requested for this method, or D3D_OK if there is none. Each call uses up one of the
// requested failures.
HRESULT DeviceGetTestFailure(const char* method) {
    if (!s_hasFailures) [[likely]]
        return D3D_OK;
    std::lock_guard guard(s_failuresLock);
    const auto failure = std::ranges::find(s_failures, method, &TestFailure::method);
    if (failure == s_failures.end())
        return D3D_OK;
    const HRESULT result = failure->result;
    if (failure->times > 1)
        --failure->times;
    else
        s_failures.erase(failure);
    s_hasFailures = !s_failures.empty();
    return result;
}

bool IsFormatSupported(DWORD usage, D3DRESOURCETYPE type, D3DFORMAT format) {
    if (usage & D3DUSAGE_DEPTHSTENCIL)
        return format == D3DFMT_D24S8 || format == D3DFMT_D16;
    const FormatInfo* info = FormatFind(format);
    if (!info)
        return false;
    return usage & D3DUSAGE_RENDERTARGET || type == D3DRTYPE_SURFACE ? info->isRenderTarget : info->isTexture;
}

bool IsSampleCountSupported(D3DMULTISAMPLE_TYPE type) {
    return type == D3DMULTISAMPLE_NONE ||
           (type < std::size(AdapterGet().sampleCounts) && AdapterGet().sampleCounts[type] == type);
}
