#pragma once

// Everything that an ordinary panel is made of, for the .cpp files of panels. A panel's header includes only
// windows/Panels.h and declares the controls that it points to.

#include "client/gui/widgets/controls/BetterStaticText.h"
#include "client/gui/widgets/controls/Buttons.h"
#include "client/gui/widgets/controls/Containers.h"
#include "client/gui/widgets/controls/Gauge.h"
#include "client/gui/widgets/controls/Inputs.h"
#include "client/gui/widgets/controls/MenuButtons.h"
#include "client/gui/widgets/controls/NoneableControls.h"
#include "client/gui/widgets/toolkit/Colours.h"
#include "client/gui/widgets/toolkit/GlobalBMPs.h"
#include "client/gui/widgets/toolkit/Layout.h"
#include "client/gui/widgets/toolkit/WindowHelpers.h"
#include "client/gui/widgets/toolkit/WxText.h"
#include "client/gui/widgets/windows/Clipboard.h"
#include "client/gui/widgets/windows/DesktopDialogs.h"
#include "client/gui/widgets/windows/Dialogs.h"
#include "client/gui/widgets/windows/Frames.h"
#include "client/gui/widgets/windows/Menus.h"
#include "foundation/base/Exceptions.h"
