// Only the styles: the Online page brings the team builder's code when it needs it.
import "./set/set.css";
import "./team-builder.css";
