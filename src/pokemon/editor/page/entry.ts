// Only the styles: the Pokémon page brings the editor's code when it needs it.
import "./pokemon-editor.css";
