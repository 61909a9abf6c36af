#pragma once

// Everything that an ordinary panel is made of, for the .cpp files of panels. A panel's header includes only
// base/Panels.h and declares the controls that it points to.

#include "client/gui/widgets/base/BetterStaticText.h"
#include "client/gui/widgets/base/Clipboard.h"
#include "client/gui/widgets/base/Colours.h"
#include "client/gui/widgets/base/DesktopDialogs.h"
#include "client/gui/widgets/base/Dialogs.h"
#include "client/gui/widgets/base/Frames.h"
#include "client/gui/widgets/base/GlobalBMPs.h"
#include "client/gui/widgets/base/Layout.h"
#include "client/gui/widgets/base/Menus.h"
#include "client/gui/widgets/base/WindowHelpers.h"
#include "client/gui/widgets/base/WxText.h"
#include "client/gui/widgets/controls/Buttons.h"
#include "client/gui/widgets/controls/Containers.h"
#include "client/gui/widgets/controls/Gauge.h"
#include "client/gui/widgets/controls/Inputs.h"
#include "client/gui/widgets/controls/MenuButtons.h"
#include "client/gui/widgets/controls/NoneableControls.h"
#include "foundation/base/Exceptions.h"
