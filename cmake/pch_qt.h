#pragma once

#include "pch.h"

#include <QtWidgets/QtWidgets>
