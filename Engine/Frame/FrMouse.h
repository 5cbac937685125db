#pragma once

// Whether what happens now is due to a press that came quickly after another one at the same place. Who takes a double
// click for a click does nothing then.
bool FrameIsRepeatedPress();
