/*
 * Loads the page's styles and the modules needed for their effects, then starts it.
 */
import "./tokens.css";
import "./icons.css";
import "./components.css";
import "./frame.css";
import "./log-drawer.css";
import "./task-panel.css";
import "./report-dialog.css";
import "./theme.ts";
import "./frame-drawing.ts";
import "./features.ts";
import { start } from "./start.ts";

void start();
