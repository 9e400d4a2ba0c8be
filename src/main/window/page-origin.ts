import { realpathSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { extname, join, sep } from "node:path";
import { protocol } from "electron";

/**
 * The page lives on a made-up secure origin that the main process answers itself. Every other address is
 * refused, so the page can load nothing from elsewhere.
 */
export const PAGE_ORIGIN = "https://launcher.invalid";
export const PAGE = `${PAGE_ORIGIN}/index.html`;

/** What the page is made of; nothing else is served. */
const PAGE_TYPES: Readonly<Record<string, string>> = {
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript; charset=utf-8",
  ".css": "text/css; charset=utf-8",
  ".svg": "image/svg+xml",
  ".png": "image/png",
  ".woff2": "font/woff2",
};

/** The shipped file an address names, or null for anything outside the page's folder. */
export function pageFile(folder: string, address: string): string | null {
  try {
    const url = new URL(address);
    if (url.origin !== PAGE_ORIGIN) return null;
    // The system's own way, which `realpath` takes, fails on Windows' RAM disks, where some have their temporary files.
    const root = realpathSync(folder);
    const file = realpathSync(join(root, decodeURIComponent(url.pathname)));
    return file.startsWith(root + sep) ? file : null;
  } catch {
    return null;
  }
}

export function servePage(folder: string): void {
  protocol.handle("https", async ({ url }) => {
    const file = pageFile(folder, url);
    const type = file && PAGE_TYPES[extname(file)];
    if (!type) return new Response(null, { status: 404 });
    return new Response(await readFile(file), { headers: { "content-type": type } });
  });
}
