/*
 * Feeds recorded-looking device listings to each platform's reader and checks the sentence or
 * status that comes out, then runs the two ways of installing the udev rule against scripts in a
 * temporary folder. That folder is new for each test and serves by turns as /sys, as the place the
 * rule is written and as the PATH. The logging test relies on the last sentence that the adapter
 * check keeps between calls.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { useFolders } from "../../main/folders.ts";
import { activityLog } from "../../main/logs/log.ts";
import { allowGcAdapter, gcAdapterStatus } from "./adapter-check.ts";
import { ABSENT, linuxStatus, macStatus, statusSentence, windowsStatus } from "./gc-adapter.ts";
import { allowCommand, RULES, RULES_FILE, terminalCommand } from "./udev-rule.ts";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "adapter-"));
  useFolders({ data: folder });
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

/**
 * Names are paths below the test's folder. The files are executable because some of them are shell
 * scripts, and they end in a newline, as sysfs files do, so the reader has to trim.
 */
function write(files: Record<string, string>): void {
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), `${text}\n`, { mode: 0o755 });
  }
}

/**
 * Bus 1 and device 17 are what make the expected device file /dev/bus/usb/001/017.
 */
const usbDevice = (name: string, idProduct: string) =>
  Object.fromEntries(
    Object.entries({ idVendor: "057e", idProduct, busnum: "1", devnum: "17" }).map(([file, text]) => [
      `bus/usb/devices/${name}/${file}`,
      text,
    ]),
  );

test("Linux: the game can read it through either of its device files", () => {
  // Just the files named here count as openable. The dev folder keeps its default, so the
  // sentences show real /dev paths though none is touched.
  const told = (...open: string[]) =>
    statusSentence(linuxStatus({ sys: folder, allowed: (file) => open.includes(file) }));
  // The vendor is right but the product is another, so neither the USB entry nor the hidraw one
  // may match.
  write({
    ...usbDevice("1-1", "2009"),
    "class/hidraw/hidraw0/device/uevent": "HID_ID=0003:0000057E:00002009",
  });
  expect(told()).toBe("GameCube adapter: none plugged in (Wii U mode).");
  write(usbDevice("1-2", "0337"));
  expect(told()).toContain("can't open it (/dev/bus/usb/001/017); it needs a udev rule.");
  // HID_ID stands on the second line and pads its ids to eight digits; both must still be
  // recognised.
  write({ "class/hidraw/hidraw3/device/uevent": "DRIVER=hid\nHID_ID=0003:0000057E:00000337" });
  expect(told()).toContain("(/dev/hidraw3, /dev/bus/usb/001/017)");
  expect(told("/dev/hidraw3")).toContain("can read it (hidraw).");
  expect(told("/dev/bus/usb/001/017")).toContain("can read it (libusb).");
});

test.each([
  ["\r\n", "none plugged in"],
  ["HidUsb|OK\r\nWinUSB|Error\r\n", "can read it (HID driver)."],
  ["\r\nwinusb|ok", "can read it (WinUSB driver)."],
  ["WinUSB|Error", "hasn't started it (Error, WinUSB driver)"],
  ["libusbK|OK", "no working driver for it (OK)"],
  ["|", "no working driver for it (no status)"],
])("Windows: %j", (output, words) => {
  // Blank lines are skipped and the first line with text decides, so HidUsb|OK wins over the
  // WinUSB|Error after it. A bare "|" still means a device was found, one with neither service nor
  // status.
  expect(statusSentence(windowsStatus(output))).toContain(words);
});

test("macOS: both ids must be one device's, and the game needs libusb", () => {
  const device = (vendor: number, product: number) =>
    `+-o Thing\n "idVendor" = ${vendor}\n "idProduct" = ${product}\n`;
  // 8230 starts with 823 and must not pass for it, and the matching product of the second device
  // must not be paired with the vendor of the first.
  expect(macStatus(device(1406, 8230) + device(1, 823))).toEqual(ABSENT);
  expect(macStatus(device(1406, 823), () => false)).toMatchObject({ readable: false, fix: "libusb" });
  expect(macStatus(device(1406, 823), (file) => file.startsWith("/usr/local"))).toMatchObject({
    readable: true,
  });
});

test("a player without an adapter never sees a line, and each change gives one", async () => {
  const from = activityLog.snapshot().length;
  const ready = windowsStatus("WinUSB|OK");
  // Two of the five readings are changes: absent to ready, and ready to absent.
  for (const status of [ABSENT, ABSENT, ready, ready, ABSENT]) await gcAdapterStatus(async () => status);
  expect(activityLog.snapshot().slice(from)).toHaveLength(2);
});

test("both ways to install the rule write exactly its text and have udev apply it", () => {
  // This udevadm notes its first argument in a file and this sudo just runs its command, so the
  // real command lines can run without root.
  write({ udevadm: `#!/bin/sh\necho "$1" >> '${folder}/udev'`, sudo: '#!/bin/sh\nexec "$@"' });
  const env = { PATH: `${folder}:${process.env.PATH}` };
  // pkexec itself is left out: its first argument is the shell to run, and the rule's path is
  // swapped for a file in the folder.
  const [shell = "", ...args] = allowCommand().args.map((word) => word.replace(RULES_FILE, `${folder}/a`));
  execFileSync(shell, args, { env });
  execFileSync("/bin/sh", ["-c", terminalCommand().replace(RULES_FILE, `${folder}/b`)], { env });
  const read = (name: string) => readFileSync(join(folder, name), "utf8");
  // Each way calls udevadm with control and then with trigger, hence two pairs in the log.
  expect([read("a"), read("b"), read("udev")]).toEqual([RULES, RULES, "control\ntrigger\n".repeat(2)]);
});

test.each([
  [null, "pkexec is not installed"],
  [126, "the password prompt was closed"],
  [127, "the password was not accepted"],
])("pkexec ending with %s", async (code, reason) => {
  // With null no script is written, and since PATH holds nothing but the folder, pkexec can't be
  // found.
  if (code) write({ pkexec: `#!/bin/sh\nexit ${code}` });
  vi.stubEnv("PATH", folder);
  expect(await allowGcAdapter()).toMatchObject({ ok: false, reason });
});
