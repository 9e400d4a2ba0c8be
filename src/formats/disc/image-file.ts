/** The one place where the disc reader touches the file system: small reads of a file that is never written. */
import { closeSync, fstatSync, openSync, readSync, statSync } from "node:fs";

export type ImageFile = {
  size: number;
  /** Fills `target` from `offset` on and says how many bytes there were. */
  fill(target: Uint8Array, offset: number): number;
  close(): void;
};

export function openImageFile(path: string): ImageFile {
  const handle = openSync(path, "r");
  return {
    size: fstatSync(handle).size,
    fill(target, offset) {
      let done = 0;
      while (done < target.length) {
        const read = readSync(handle, target, done, target.length - done, offset + done);
        if (!read) break;
        done += read;
      }
      return done;
    },
    close: () => closeSync(handle),
  };
}

/** Changes when the file is another: moved, replaced or mended. What is kept of a disc is kept under this. */
export function imageStamp(path: string): string {
  const state = statSync(path, { throwIfNoEntry: false });
  return JSON.stringify([path, state?.size, state?.mtimeMs]);
}
