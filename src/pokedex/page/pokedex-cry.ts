/** The Cry button. Only the chosen Pokémon's cry is kept. */
import { teko } from "../../page/bridge.ts";
import { errorText } from "../../page/errors.ts";

type Crier = { key: string; hasCry?: boolean };

export function createCry(button: HTMLElement, { onError }: { onError?(message: string): void } = {}) {
  let output: AudioContext | undefined;
  let chosen: Crier | null = null;
  let kept: { key: string; sound: AudioBuffer } | null = null;
  let playing: AudioBufferSourceNode | null = null;

  function stop(): void {
    playing?.stop();
    playing = null;
    button.classList.remove("playing");
  }

  async function play(entry: Crier): Promise<void> {
    stop();
    output ??= new AudioContext();
    const sound =
      kept?.key === entry.key
        ? kept.sound
        : await output.decodeAudioData((await teko.pokedexCry(entry.key)).slice().buffer);
    if (chosen !== entry) return;
    kept = { key: entry.key, sound };
    await output.resume();
    if (chosen !== entry) return;
    const player = new AudioBufferSourceNode(output, { buffer: sound });
    player.connect(output.destination);
    player.onended = () => playing === player && stop();
    stop();
    playing = player;
    button.classList.add("playing");
    player.start();
  }

  button.hidden = true;
  button.addEventListener("click", () => {
    const entry = chosen;
    if (entry) play(entry).catch((error) => chosen === entry && onError?.(errorText(error)));
  });

  return {
    /** Ends any other's cry, also one that is on its way. */
    show(entry: Crier | null): void {
      stop();
      // A cry that was asked for before is none of this one's, though the Pokémon may be the same.
      chosen = entry && { ...entry };
      if (kept?.key !== entry?.key) kept = null;
      button.hidden = !entry?.hasCry;
    },
  };
}
