#include "Host/HostProcess.h"
#include "Host/HostError.h"
#include "Host/HostFile.h"
#include "Host/HostInternal.h"
#include "Host/HostMain.h"

#include <dlfcn.h>
#include <errno.h>
#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

extern char** environ;

const char* HostToolFolders = "/usr/bin:/usr/sbin:/bin:/sbin";

namespace {

constexpr char16_t SEPARATORS[] = u" \"\t\r\n\x1A";
constexpr char OWN_PROGRAM[] = "/proc/self/exe";      // also if the program's file was renamed or replaced

// Reads a file in /proc, whose size isn't known in advance.
std::string ReadProcFile(const char* path) {
    std::string text;
    const HostFd fd = open(path, O_RDONLY | O_CLOEXEC);
    char buffer[4096];
    for (ssize_t count; fd >= 0 && (count = read(fd, buffer, sizeof buffer)) > 0;)
        text.append(buffer, size_t(count));
    explicit_bzero(buffer, sizeof buffer);
    return text;
}

// Overwrites the text and its unused capacity.
template <typename Text>
void Wipe(Text& text) {
    text.resize(text.capacity());
    explicit_bzero(text.data(), text.size() * sizeof text[0]);
}

// Appends an argument to the command line, in quotes if it needs them. The text may be a password, so no copy is left
// in memory.
void AppendArgument(std::u16string& line, const char* argument) {
    std::u16string word = HostTextFromUtf8(argument);
    const bool isQuoted = word.empty() || word.find_first_of(SEPARATORS) != word.npos;
    std::erase(word, u'"');
    line += isQuoted ? u" \"" : u" ";
    line += word;
    if (isQuoted)
        line += u'"';
    Wipe(word);
}

std::u16string ReadCommandLine() {
    char16_t program[1024];
    if (!HostPathGetProgram(program, u32(std::size(program))))
        program[0] = 0;
    std::u16string programPath = program;
    std::erase(programPath, u'"');                    // a quote in the path would end the word too early
    std::string arguments = ReadProcFile("/proc/self/cmdline");
    std::u16string line;
    // Reserve enough that the text is never moved: it may contain a password.
    line.reserve(std::size(program) + 4 * arguments.size());
    line += u'"';
    line += programPath;
    line += u'"';
    // The first argument is the program's name. A zero byte follows each argument.
    const char* argument = arguments.c_str();
    const char* const end = argument + arguments.size();
    for (argument += std::strlen(argument) + 1; argument < end; argument += std::strlen(argument) + 1)
        AppendArgument(line, argument);
    Wipe(arguments);
    return line;
}

std::u16string& GetCommandLine() {
    static std::u16string& line = *new std::u16string(ReadCommandLine());
    return line;
}

std::vector<std::string> SplitCommandLine(std::u16string_view line) {
    std::vector<std::string> words;
    const auto addWord = [&](size_t begin, size_t end) {
        words.push_back(HostTextToUtf8(std::u16string(line.substr(begin, end - begin)).c_str()));
    };
    for (size_t position = 0; position < line.size();) {
        if (line[position] == u'"') {
            const size_t end = std::min(line.find(u'"', position + 1), line.size());
            addWord(position + 1, end);
            position = end + 1;
        } else if (std::u16string_view(SEPARATORS).find(line[position]) != std::u16string_view::npos) {
            ++position;
        } else {
            const size_t end = std::min(line.find_first_of(SEPARATORS, position), line.size());
            addWord(position, end);
            position = end;
        }
    }
    return words;
}

// Child processes whose handle was closed while they ran. Their exit status is collected when the next one starts.
struct Orphans {
    std::mutex lock;
    std::vector<pid_t> pids;

    void Collect() {
        std::lock_guard guard(lock);
        std::erase_if(pids, [](pid_t pid) { return waitpid(pid, nullptr, WNOHANG) != 0; });
    }
    void Add(pid_t pid) {
        std::lock_guard guard(lock);
        pids.push_back(pid);
    }
};

Orphans& GetOrphans() {
    static Orphans& orphans = *new Orphans;
    return orphans;
}

struct Process : HostWaitable {
    pid_t pid = 0;
    bool  hasEnded = false;
    bool  isTerminated = false;                       // by HostProcessTerminate
    u32   exitCode = 0;

    void Close() override {
        u32 ignored;
        if (!HostProcessExitCode(this, ignored))
            GetOrphans().Add(pid);
        close(fd);
        delete this;
    }
};

// The Linux tool that replaces a Windows console program, such as ipconfig, in the network diagnostics. An address is
// always passed as a separate argument, never as part of a shell command, so that it can't inject commands.
struct ToolCommand { std::string file; std::vector<std::string> arguments; };

bool IsValidAddress(const std::string& word) {
    return !word.empty() && word[0] != '-' &&
           word.find_first_not_of("0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ.:-_") == word.npos;
}

// Finds the Linux tool that replaces a Windows console program. `out` stays empty if the tool isn't installed. Returns
// false if the first word isn't one of the programs that the network diagnostics use.
bool FindDiagnosticTool(const std::vector<std::string>& words, ToolCommand& out) {
    const std::string& name = words[0];
    if (name == "ipconfig") {
        const std::string ip = HostToolFind("ip");
        // In the shell command, "$0" stands for the argument after it: the path of `ip`.
        if (!ip.empty())
            out = {HostToolFind("sh"),
                   {"sh", "-c", "\"$0\" address show; \"$0\" route show; cat /etc/resolv.conf", ip}};
    } else if (name == "netstat") {
        out = {HostToolFind("ss"), {"ss", "-tun"}};
    } else if (name == "tracert" || name == "pathping") {
        if (words.size() < 2 || !IsValidAddress(words.back()))
            return true;
        out = {HostToolFind("tracepath"), {"tracepath", "-n", words.back()}};
        if (out.file.empty())
            out = {HostToolFind("traceroute"), {"traceroute", "-n", "-w", "1", "-q", "3", words.back()}};
    } else {
        return false;
    }
    return true;
}

} // namespace

const char16_t* HostCommandLine() {
    return GetCommandLine().c_str();
}

void HostCommandLineHide() {
    GetCommandLine();                                 // reads the arguments before they are overwritten
    // Fields 48 and 49 of /proc/self/stat are the addresses where the arguments begin and end.
    std::string record = ReadProcFile("/proc/self/stat");
    const size_t nameEnd = record.rfind(')');
    if (nameEnd == record.npos)
        return;
    u64 fields[50] = {};
    char* next = record.data() + nameEnd + 3;         // after field 3, which is a letter
    for (u32 field = 4; field < 50; ++field)
        fields[field] = std::strtoull(next, &next, 10);
    char* begin = reinterpret_cast<char*>(fields[48]);
    char* end = reinterpret_cast<char*>(fields[49]);
    if (!begin || end <= begin)
        return;
    begin += std::strlen(begin) + 1;                  // keep the program's name
    if (begin < end)
        explicit_bzero(begin, size_t(end - begin));
}

void HostCommandLineWipe() {
    std::u16string& line = GetCommandLine();
    const size_t end = line.find(u'"', 1) + 1;
    explicit_bzero(&line[end], (line.size() - end) * sizeof line[0]);
}

std::string HostToolFind(const char* name) {
    for (std::string_view folders = HostToolFolders; !folders.empty();) {
        const size_t end = std::min(folders.find(':'), folders.size());
        std::string path = std::string(folders.substr(0, end)) + "/" + name;
        if (access(path.c_str(), X_OK) == 0)
            return path;
        folders.remove_prefix(std::min(end + 1, folders.size()));
    }
    return {};
}

static std::vector<std::string> s_ownVariables;       // with a `=` at the end; not passed to child processes

void HostProcessSetVariable(const char* name, const char* value) {
    if (std::getenv(name))
        return;
    setenv(name, value, 1);
    s_ownVariables.push_back(std::string(name) + '=');
}

HostWaitable* HostProcessSpawn(const char* file, const char* const* arguments,
                               std::initializer_list<HostSpawnFile> files) {
    GetOrphans().Collect();
    posix_spawn_file_actions_t actions;
    posix_spawnattr_t attributes;
    posix_spawn_file_actions_init(&actions);
    posix_spawnattr_init(&attributes);
    posix_spawn_file_actions_addopen(&actions, STDIN_FILENO, "/dev/null", O_RDONLY, 0);
    // Close all other files in the child, including those that this process has inherited.
    int firstClosed = STDERR_FILENO + 1;
    for (const HostSpawnFile& passed : files) {
        posix_spawn_file_actions_adddup2(&actions, passed.here, passed.there);
        firstClosed = std::max(firstClosed, passed.there + 1);
    }
    posix_spawn_file_actions_addclosefrom_np(&actions, firstClosed);
    // The child starts without blocked or ignored signals, as from a shell.
    sigset_t noSignals, allSignals;
    sigemptyset(&noSignals);
    sigfillset(&allSignals);
    posix_spawnattr_setsigmask(&attributes, &noSignals);
    posix_spawnattr_setsigdefault(&attributes, &allSignals);
    // A browser or a newer version of the program must survive if Ctrl+C ends this process, so it gets its own session.
    // Programs that are passed file descriptors stay in this session, so that Ctrl+C ends them, too.
    const short sessionFlag = files.size() ? 0 : POSIX_SPAWN_SETSID;
    posix_spawnattr_setflags(&attributes, short(POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF | sessionFlag));
    std::vector<char*> environment;
    for (char** setting = environ; *setting; ++setting) {
        const std::string_view text = *setting;
        if (std::ranges::none_of(s_ownVariables, [text](const std::string& name) { return text.starts_with(name); }))
            environment.push_back(*setting);
    }
    environment.push_back(nullptr);
    pid_t pid = 0;
    const int error =
        posix_spawn(&pid, file, &actions, &attributes, const_cast<char**>(arguments), environment.data());
    posix_spawnattr_destroy(&attributes);
    posix_spawn_file_actions_destroy(&actions);
    if (error) {
        errno = error;
        return nullptr;
    }
    auto process = std::make_unique<Process>();
    process->pid = pid;
    process->fd = int(syscall(SYS_pidfd_open, pid, 0));
    if (process->fd < 0) {
        const int savedErrno = errno;
        kill(pid, SIGKILL);
        waitpid(pid, nullptr, 0);
        errno = savedErrno;
        return nullptr;
    }
    fcntl(process->fd, F_SETFD, FD_CLOEXEC);
    return process.release();
}

struct HostPipe {
    HostFd fd;
};

static HostWaitable* SpawnWithPipes(const char* file, const char* const* arguments, HostPipe** outAndErr) {
    int out[2] = {-1, -1}, err[2] = {-1, -1};
    HostWaitable* process = nullptr;
    if (pipe2(out, O_CLOEXEC) == 0 && pipe2(err, O_CLOEXEC) == 0)
        process = HostProcessSpawn(file, arguments, {{out[1], STDOUT_FILENO}, {err[1], STDERR_FILENO}});
    const int error = errno;
    close(out[1]);
    close(err[1]);
    if (process) {
        outAndErr[0] = new HostPipe{out[0]};
        outAndErr[1] = new HostPipe{err[0]};
    } else {
        close(out[0]);
        close(err[0]);
    }
    errno = error;
    return process;
}

// A program that was downloaded may not be executable yet.
static void MakeExecutable(const std::string& file) {
    struct stat info;
    if (file.empty() || stat(file.c_str(), &info) != 0 || !S_ISREG(info.st_mode))
        return;
    const bool isExecutable = info.st_mode & S_IXUSR;
    if (!isExecutable)
        chmod(file.c_str(), (info.st_mode & 07777) | S_IXUSR);
}

HostWaitable* HostProcessStart(const char16_t* commandLine, HostPipe** outAndErr) {
    std::vector<std::string> words = SplitCommandLine(commandLine);
    if (words.empty()) {
        HostErrorSet(HostErrorNotFound);
        return nullptr;
    }
    ToolCommand command;
    if (!FindDiagnosticTool(words, command)) {
        command.file = HostPathToNative(HostTextFromUtf8(words[0].c_str()).c_str());
        command.arguments = words;
        command.arguments[0] = command.file;
        MakeExecutable(command.file);
    }
    if (command.file.empty()) {
        HostErrorSet(HostErrorNotFound);
        return nullptr;
    }
    std::vector<const char*> arguments;
    for (const std::string& argument : command.arguments)
        arguments.push_back(argument.c_str());
    arguments.push_back(nullptr);

    HostWaitable* process = outAndErr ? SpawnWithPipes(command.file.c_str(), arguments.data(), outAndErr)
                                      : HostProcessSpawn(command.file.c_str(), arguments.data(), {});
    if (!process)
        HostErrorSet(HostErrorFromErrno(errno));
    return process;
}

bool HostProcessExitCode(HostWaitable* object, u32& exitCode) {
    Process* process = static_cast<Process*>(object);
    int status = 0;
    if (!process->hasEnded && waitpid(process->pid, &status, WNOHANG) == process->pid) {
        process->hasEnded = true;
        if (!process->isTerminated)
            process->exitCode = WIFEXITED(status) ? u32(WEXITSTATUS(status)) : 128u + u32(WTERMSIG(status));
    }
    if (process->hasEnded)
        exitCode = process->exitCode;
    return process->hasEnded;
}

void HostProcessTerminate(HostWaitable* object, u32 exitCode) {
    Process* process = static_cast<Process*>(object);
    u32 ignored;
    if (HostProcessExitCode(process, ignored))
        return;
    process->isTerminated = true;
    process->exitCode = exitCode;
    kill(process->pid, SIGKILL);
}

void HostProcessExit(u32 exitCode) {
    _exit(int(exitCode));
}

u32 HostPipeRead(HostPipe* pipe, void* data, u32 capacity) {
    ssize_t count;
    do {
        count = read(pipe->fd, data, capacity);
    } while (count < 0 && errno == EINTR);
    return count > 0 ? u32(count) : 0;
}

void HostPipeClose(HostPipe* pipe) {
    delete pipe;
}

// Returns a hash of the data folder's path, in hexadecimal.
static std::string GetDataFolderHash() {
    u64 hash = 0xCBF29CE484222325;                    // FNV-1a
    for (const char letter : HostHomeFolder("XDG_DATA_HOME", ".local/share"))
        hash = (hash ^ u8(letter)) * 0x100000001B3;
    char text[20];
    std::snprintf(text, sizeof text, "%016llx", static_cast<unsigned long long>(hash));
    return text;
}

std::string HostRunFolder() {
    // Doesn't use the shared temporary folder: any user could create a folder with this name there and keep other users
    // from playing.
    const char* sessionFolder = getenv("XDG_RUNTIME_DIR");
    struct stat info;
    // After `su` or `sudo`, the variable is missing or still names the folder of another user.
    const bool isUsable = sessionFolder && stat(sessionFolder, &info) == 0 && info.st_uid == geteuid();
    std::string folder = (isUsable ? sessionFolder : HostHomeFolder("XDG_CACHE_HOME", ".cache")) + "/tolvane";
    HostMakeParentFolders(folder + '/', 0700);
    if (lstat(folder.c_str(), &info) != 0 || !S_ISDIR(info.st_mode))
        return {};
    const bool isPrivate = info.st_uid == geteuid() && !(info.st_mode & 077);
    if (!isPrivate)
        return {};
    folder += "/" + GetDataFolderHash();              // each data folder has its own run folder
    mkdir(folder.c_str(), 0700);
    return access(folder.c_str(), W_OK | X_OK) == 0 ? folder : std::string();
}

struct HostNamedLock {
    HostFd fd;

    HostLockState Acquire(int operation) {
        while (flock(fd, operation) != 0) {
            if (errno != EINTR)
                return errno == EWOULDBLOCK ? HostLockState::Busy : HostLockState::Failed;
        }
        return HostLockState::Owned;
    }
};

HostNamedLock* HostNamedLockOpen(const char* name, HostLockState& state) {
    state = HostLockState::Failed;
    const std::string folder = HostRunFolder();
    if (folder.empty())
        return nullptr;
    std::string file = name;
    std::replace(file.begin(), file.end(), '/', '_');
    const int fd = open((folder + "/" + file).c_str(), O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW, 0600);
    if (fd < 0)
        return nullptr;
    auto lock = std::unique_ptr<HostNamedLock>(new HostNamedLock{fd});
    state = lock->Acquire(LOCK_EX | LOCK_NB);
    return state == HostLockState::Failed ? nullptr : lock.release();
}

HostLockState HostNamedLockWait(HostNamedLock* lock, u32 ms) {
    if (ms == HostForever)
        return lock->Acquire(LOCK_EX);
    // The system can't wait for a lock for a limited time, so try again every few milliseconds.
    constexpr u32 maxPauseMs = 10;
    u32 remainingMs = ms;
    HostLockState state = lock->Acquire(LOCK_EX | LOCK_NB);
    while (state == HostLockState::Busy && remainingMs > 0) {
        const u32 pauseMs = std::min(remainingMs, maxPauseMs);
        poll(nullptr, 0, int(pauseMs));
        remainingMs -= pauseMs;
        state = lock->Acquire(LOCK_EX | LOCK_NB);
    }
    return state;
}

void HostNamedLockClose(HostNamedLock* lock) {
    delete lock;
}

static bool WriteAll(int fd, std::span<const u8> data) {
    while (!data.empty()) {
        const ssize_t count = write(fd, data.data(), data.size());
        if (count > 0)
            data = data.subspan(size_t(count));
        else if (count == 0 || errno != EINTR)
            return false;
    }
    return true;
}

// Creates a file in memory with this content, and seals it against changes. Returns its descriptor, or -1. Only makes
// system calls, because it may be called in a HostFaultFilter.
static int CreateSealedFile(const char* name, int seals, std::initializer_list<std::span<const u8>> parts) {
    const int fd = memfd_create(name, MFD_CLOEXEC | MFD_ALLOW_SEALING);
    if (fd < 0)
        return -1;
    const bool isWritten = std::ranges::all_of(parts, [fd](std::span<const u8> part) { return WriteAll(fd, part); });
    if (isWritten && fcntl(fd, F_ADD_SEALS, seals) == 0)
        return fd;
    close(fd);
    return -1;
}

#ifdef __SANITIZE_ADDRESS__
// Keeps libraries loaded, so that the sanitizer finds the memory that they refer to, and can name them in its report.
extern "C" int dlclose(void*) noexcept { return 0; }
#endif

// A library that was loaded from a file in memory. The file stays open, because the loader identifies the library by
// its path, /proc/self/fd/N, and crash reports read the library's symbols from that path.
struct HostLibrary {
    HostFd fd;
    void* handle;
};

// dlopen can only load files, so this uses a memory file. Its seals stop other processes from changing it.
HostLibrary* HostLibraryLoad(const void* image, size_t size) {
    constexpr int seals = F_SEAL_WRITE | F_SEAL_SHRINK | F_SEAL_GROW | F_SEAL_SEAL;
    const int fd = CreateSealedFile("library", seals, {{static_cast<const u8*>(image), size}});
    void* handle = fd < 0 ? nullptr : dlopen(("/proc/self/fd/" + std::to_string(fd)).c_str(), RTLD_NOW | RTLD_LOCAL);
    if (handle)
        return new HostLibrary{fd, handle};
    if (fd >= 0)
        close(fd);
    HostErrorSet(HostErrorNotFound);
    return nullptr;
}

void* HostLibraryFind(HostLibrary* library, const char* name) {
    return dlsym(library->handle, name);
}

void HostLibraryClose(HostLibrary* library) {
    if (!library)
        return;
    dlclose(library->handle);
    delete library;
}

// A task gets its data in a memory file: a u32 for the result, followed by the data. The file is recognised by its
// seals, so TASK_OPTION has no effect if a user types it.
namespace {

constexpr char TASK_OPTION[] = "--host-task";
constexpr int TASK_FILE = 3;
constexpr int TASK_SEALS = F_SEAL_SHRINK | F_SEAL_GROW | F_SEAL_SEAL;
constexpr int NO_EXEC_SEAL = 0x20;                    // some systems add it to every memory file

std::vector<const HostTask*>& GetAdditionalTasks() {
    static std::vector<const HostTask*>& tables = *new std::vector<const HostTask*>;
    return tables;
}

int CreateTaskFile(const void* data, u32 size) {
    const u32 result = HostTaskFailed;
    return CreateSealedFile("task", TASK_SEALS, {{reinterpret_cast<const u8*>(&result), sizeof result},
                                                 {static_cast<const u8*>(data), size}});
}

const HostTask* FindTask(const HostTask* tasks, const char* name) {
    for (; tasks && tasks->name; ++tasks) {
        if (std::strcmp(tasks->name, name) == 0)
            return tasks;
    }
    return nullptr;
}

// Returns true if HostTaskRun or HostTaskReplace started this process. A user could also type the option, but then
// descriptor TASK_FILE wouldn't be a memory file with these seals.
bool IsTaskProcess(int argc, char** argv) {
    return argc == 3 && std::strcmp(argv[1], TASK_OPTION) == 0 &&
           (fcntl(TASK_FILE, F_GET_SEALS) & ~NO_EXEC_SEAL) == TASK_SEALS;
}

// Passes the data in the task's file to the task, writes the result into the file, and ends the process.
[[noreturn]] void RunTask(const HostTask& task) {
    struct stat info;
    if (fstat(TASK_FILE, &info) != 0 || info.st_size < off_t(sizeof(u32)))
        _exit(1);
    std::vector<u8> data(size_t(info.st_size) - sizeof(u32));
    if (pread(TASK_FILE, data.data(), data.size(), sizeof(u32)) != ssize_t(data.size()))
        _exit(1);
    const u32 result = task.proc(data.data(), u32(data.size()));
    const bool isWritten = pwrite(TASK_FILE, &result, sizeof result, 0) == sizeof result;
    _exit(isWritten ? int(result & 0xFF) : 1);
}

// Moves the file to descriptor TASK_FILE, and keeps it open when another program replaces this one.
bool MoveToTaskFile(int file) {
    if (file == TASK_FILE)
        return fcntl(file, F_SETFD, 0) == 0;          // removes FD_CLOEXEC
    return dup2(file, TASK_FILE) == TASK_FILE;        // the copy doesn't have FD_CLOEXEC
}

} // namespace

void HostTaskAdd(const HostTask* tasks) {
    GetAdditionalTasks().push_back(tasks);
}

// If this process was started to run a task, runs it and exits. Otherwise returns.
void HostMainRunTask(int argc, char** argv) {
    HostFaultPrepareThread();
    if (!IsTaskProcess(argc, argv))
        return;
    // If a HostFaultFilter started this task (HostTaskReplace), signals may still be blocked.
    sigset_t noSignals;
    sigemptyset(&noSignals);
    sigprocmask(SIG_SETMASK, &noSignals, nullptr);
    fcntl(TASK_FILE, F_SETFD, FD_CLOEXEC);

    const HostTask* task = FindTask(HostProgramTasks, argv[2]);
    for (size_t i = 0; !task && i < GetAdditionalTasks().size(); ++i)
        task = FindTask(GetAdditionalTasks()[i], argv[2]);
    if (!task)
        _exit(1);
    RunTask(*task);
}

u32 HostTaskRun(const char* name, const void* data, u32 size) {
    const HostFd file = CreateTaskFile(data, size);
    if (file < 0)
        return HostTaskFailed;
    const char* arguments[] = {"Tv", TASK_OPTION, name, nullptr};
    HostWaitable* process = HostProcessSpawn(OWN_PROGRAM, arguments, {{file, TASK_FILE}});
    u32 result = HostTaskFailed;
    if (process) {
        HostWait(&process, 1, HostForever);
        if (pread(file, &result, sizeof result, 0) != sizeof result)
            result = HostTaskFailed;
        HostWaitableClose(process);
    }
    return result;
}

void HostTaskReplace(const char* name, const void* data, u32 size) {
    alarm(0);                                         // a HostFaultFilter's time limit doesn't apply to the task
    const int file = CreateTaskFile(data, size);
    const char* arguments[] = {"Tv", TASK_OPTION, name, nullptr};
    if (file >= 0) {
        // The new program keeps only the task's file. Closing all the others also closes the windows, stops the sound,
        // and releases pointer grabs and locks.
        syscall(SYS_close_range, TASK_FILE, ~0u, 1u << 2 /* CLOSE_RANGE_CLOEXEC */);
        if (MoveToTaskFile(file))
            execve(OWN_PROGRAM, const_cast<char**>(arguments), environ);
    }
    _exit(1);
}
