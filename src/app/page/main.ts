/*
 * Loads the styles, then the theme, the frame's drawing and the features, whose services must be
 * registered before the page starts.
 */
import "../../page/tokens.css";
import "../../page/icons.css";
import "../../page/components.css";
import "../../page/parts/parts.css";
import "../../page/frame.css";
import "../../page/log-drawer.css";
import "../../page/task-panel.css";
import "../../page/report-dialog.css";
import "../../page/theme.ts";
import "../../page/frame-drawing.ts";
import "./features.ts";
import { start } from "../../page/start.ts";

void start();
