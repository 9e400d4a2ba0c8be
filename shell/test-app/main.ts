/** A small application that uses what the launcher uses of its shell, and tells what happens on its output. */
import { spawn } from "node:child_process";
import { join } from "node:path";
import { app, BrowserWindow, dialog, type IpcMainInvokeEvent, ipcMain, Menu, protocol } from "electron";

/**
 * Its picture comes from the application's own scheme, which the content policy has to name. Both
 * links lead off the page's origin, one in the same window and one in a new one, to set off the
 * two refusals in open().
 */
const PAGE = `<!doctype html>
<meta http-equiv="Content-Security-Policy" content="default-src 'self'; img-src teko-texture:">
<title>Test</title>
<img id="picture" src="teko-texture://pictures/dot">
<h1 id="drop">Drop here</h1>
<a id="away" href="https://elsewhere.invalid/">Away</a>
<a id="blank" href="https://elsewhere.invalid/blank" target="_blank" rel="noopener">New window</a>`;

const DOT = '<svg xmlns="http://www.w3.org/2000/svg" width="3" height="3"/>';
const say = (words: string): void => console.log(words);

function open(query = ""): void {
  const window = new BrowserWindow({
    width: 1080,
    height: 760,
    webPreferences: { preload: join(__dirname, "preload.cjs"), sandbox: true, contextIsolation: true },
  });
  const { webContents } = window;
  webContents.setWindowOpenHandler(() => {
    say("refused a window");
    return { action: "deny" };
  });
  // This event covers the main frame and frames inside it. In Electron a loadURL from the main
  // process doesn't raise it, so the page below still loads although every navigation heard here
  // is refused.
  webContents.on("will-frame-navigate", (details) => {
    details.preventDefault();
    say(`refused ${details.isMainFrame ? "page" : "frame"} ${details.url}`);
  });
  webContents.on("console-message", ({ level, message }) => say(`console ${level}: ${message}`));
  window.on("maximize", () => say("window maximize"));
  window.on("unmaximize", () => say("window unmaximize"));
  window.on("minimize", () => say("window minimize"));
  window.on("restore", () => say("window restore"));
  window.on("enter-full-screen", () => say("window enter-full-screen"));
  window.on("leave-full-screen", () => say("window leave-full-screen"));
  void window.loadURL(`https://launcher.invalid/index.html${query}`);
}

// One instance holds the lock. A later start fails to get it and quits below, while the first
// hears of it as "second-instance", with the other's arguments.
if (app.requestSingleInstanceLock()) {
  app.on("second-instance", (_event, args) => say(`second start ${args.at(-1)}`));
  app.on("render-process-gone", (_event, _contents, { reason }) => say(`page ${reason}`));
  app.on("before-quit", () => say("before-quit"));
  app.whenReady().then(() => {
    // This has to come before open(): the shell's BrowserWindow throws as long as the default menu
    // hasn't been put away.
    Menu.setApplicationMenu(null);
    protocol.handle("https", ({ url }) => {
      const { origin, pathname } = new URL(url);
      if (origin !== "https://launcher.invalid") return new Response(null, { status: 403 });
      // Three million bytes are far over the 60,000 that the shell still sends through the
      // browser's pipe, so a fetch of this text goes by the loopback address.
      if (pathname === "/long.txt") return new Response("x".repeat(3_000_000));
      return new Response(PAGE, { headers: { "content-type": "text/html" } });
    });
    protocol.handle(
      "teko-texture",
      () => new Response(DOT, { headers: { "content-type": "image/svg+xml" } }),
    );

    const windowOf = (event: IpcMainInvokeEvent) => BrowserWindow.fromWebContents(event.sender)!;
    type Methods = Record<string, (...args: unknown[]) => unknown>;
    ipcMain.handle("echo", (_event, ...args) => args);
    // Answers with both kinds of bytes: an array with a buffer of its own, and a small Buffer that
    // Node.js may cut out of a shared one.
    ipcMain.handle("song", (_event, length) => ({
      left: new Float32Array(length).fill(0.5),
      wav: Buffer.from("RIFF"),
    }));
    ipcMain.handle("fail", () => {
      throw new Error("No such game.");
    });
    // A function can't be cloned, so this answer has to fail on its way to the page.
    ipcMain.handle("give-function", () => () => {});
    // Four bytes in front of a buffer of 1,000,000 leave 999,996 unused, more than the 65,536 that
    // bytesOf lets pass, so packing this view throws.
    ipcMain.handle("give-view", () => new Uint8Array(1_000_000).subarray(0, 4));
    ipcMain.handle("push", (event, ...args) => event.sender.send("news", ...args));
    ipcMain.handle("from-main-frame", (event) => event.senderFrame === event.sender.mainFrame);
    ipcMain.handle("window", (event, method, ...args) =>
      (windowOf(event) as unknown as Methods)[method]!(...args),
    );
    ipcMain.handle("dialog", (event, method, options) =>
      (dialog as unknown as Methods)[method]!(windowOf(event), options),
    );
    ipcMain.handle("second-window", () => open("?second"));
    // The void matters: the answer is undefined instead of a window. Preferences that the shell
    // refuses make the constructor throw, and so the request fails.
    ipcMain.handle("make-window", (_event, webPreferences) => void new BrowserWindow({ webPreferences }));
    // Detached and unreferenced, the child neither keeps the application running nor has to end
    // with it; its pid lets the caller look for it afterwards.
    ipcMain.handle("child", () => {
      const child = spawn("sleep", ["30"], { detached: true, stdio: "ignore" });
      child.unref();
      return child.pid;
    });
    open();
  });
} else {
  app.quit();
}
