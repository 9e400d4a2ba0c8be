/*
 * Turns what each system tells about its USB devices into one AdapterStatus, and that status into
 * a sentence. The three readers share a contract: ABSENT when no device has both ids, otherwise a
 * present adapter whose fix is null exactly when it is readable. Fields that belong to one
 * platform stay undefined on the others, and the sentence is built from whichever are there.
 */
import { accessSync, constants, existsSync } from "node:fs";
import { join } from "node:path";
import { attempt, namesIn, readText } from "../../main/files/files.ts";

/** Whether a GameCube controller adapter in Wii U mode is plugged in, and whether the game can open it. */

const VENDOR = 0x057e;
/**
 * Written in hexadecimal, as Linux and Windows show the ids. Put into macStatus's patterns, the
 * two numbers print in decimal, 1406 and 823.
 */
const PRODUCT = 0x0337;

type DeviceFile = { file: string; allowed: boolean };

export type PresentAdapter = {
  present: true;
  readable: boolean;
  /** What would make it readable. */
  fix: "udev" | "driver" | "libusb" | null;
  // Linux
  usb?: DeviceFile;
  /**
   * Null when no hidraw entry carries the adapter's ids.
   */
  hidraw?: DeviceFile | null;
  via?: "hidraw" | "libusb" | null;
  // Windows
  driver?: "WinUSB" | "HID" | null;
  status?: string;
  started?: boolean;
};

export type AdapterStatus = PresentAdapter | { present: false };

export const ABSENT: AdapterStatus = { present: false };

/**
 * A missing id parses to NaN, which equals nothing. Leading zeros don't matter, so 0337 and
 * 00000337 both match.
 */
const isAdapter = (vendor: string | null | undefined, product: string | null | undefined): boolean =>
  Number.parseInt(vendor ?? "", 16) === VENDOR && Number.parseInt(product ?? "", 16) === PRODUCT;

/**
 * accessSync returns undefined when access is granted, so the result is compared with null and not
 * tested for truth. Reading and writing must both be allowed.
 */
const mayUse = (file: string): boolean =>
  attempt(() => accessSync(file, constants.R_OK | constants.W_OK)) !== null;

/**
 * Finds the USB device by its ids, then looks for a hidraw entry with the same ids. Being able to
 * open either device file is enough, and hidraw is named first when both are open.
 */
export function linuxStatus({ sys = "/sys", dev = "/dev", allowed = mayUse } = {}): AdapterStatus {
  const entriesOf = (folder: string) => namesIn(join(sys, folder)).map((name) => ({ name, folder }));
  const read = ({ folder, name }: { folder: string; name: string }, file: string) =>
    readText(join(sys, folder, name, file))?.trim();
  const deviceFile = (...path: string[]): DeviceFile => {
    const file = join(dev, ...path);
    return { file, allowed: allowed(file) };
  };

  const device = entriesOf("bus/usb/devices").find((entry) =>
    isAdapter(read(entry, "idVendor"), read(entry, "idProduct")),
  );
  if (!device) return ABSENT;
  // Device files have three-digit names: busnum 1 and devnum 17 give bus/usb/001/017. A number
  // that can't be read becomes 000.
  const number = (file: string) => String(Number(read(device, file)) || 0).padStart(3, "0");
  const usb = deviceFile("bus/usb", number("busnum"), number("devnum"));

  const raw = entriesOf("class/hidraw").find((entry) => {
    // The three parts are bus, vendor and product. Without a match both ids are undefined and the
    // entry is passed over.
    const id = /HID_ID=[\da-f]+:([\da-f]+):([\da-f]+)/i.exec(read(entry, "device/uevent") ?? "");
    return isAdapter(id?.[1], id?.[2]);
  });
  const hidraw = raw ? deviceFile(raw.name) : null;
  const via = hidraw?.allowed ? "hidraw" : usb.allowed ? "libusb" : null;
  return { present: true, readable: via !== null, fix: via ? null : "udev", usb, hidraw, via };
}

/**
 * Prints Service|Status for each match. Doubled quotes are one quote inside PowerShell's quoted
 * string, and the four backslashes reach WQL as two, which it reads as one.
 */
export const WINDOWS_QUERY = `Get-CimInstance Win32_PnPEntity -Filter 'DeviceID LIKE ''USB\\\\VID_057E&PID_0337%''' | ForEach-Object { '' + $_.Service + '|' + $_.Status }`;

export function windowsStatus(output: string): AdapterStatus {
  const line = output
    .split("\n")
    .map((text) => text.trim())
    .find(Boolean);
  // A line holding just "|" is not empty, so it counts as an adapter without driver or status.
  if (!line) return ABSENT;
  const [service = "", status = ""] = line.split("|");
  const driver = /^winusb$/i.test(service) ? "WinUSB" : /^hidusb$/i.test(service) ? "HID" : null;
  const started = /^ok$/i.test(status);
  const readable = driver !== null && started;
  return { present: true, readable, fix: readable ? null : "driver", driver, status, started };
}

/** Where Homebrew installs it. */
const MAC_LIBUSB = ["/opt/homebrew/lib/libusb-1.0.0.dylib", "/usr/local/lib/libusb-1.0.0.dylib"];

export function macStatus(listing: string, exists: (file: string) => boolean = existsSync): AdapterStatus {
  // The word boundary keeps 823 from matching 8230.
  const ids = [new RegExp(`"idVendor" = ${VENDOR}\\b`), new RegExp(`"idProduct" = ${PRODUCT}\\b`)];
  // Each piece after the split is one entry of the listing, so both ids have to come from the same
  // device.
  if (!listing.split("+-o ").some((device) => ids.every((id) => id.test(device)))) return ABSENT;
  const readable = MAC_LIBUSB.some((file) => exists(file));
  return { present: true, readable, fix: readable ? null : "libusb" };
}

/**
 * Meant for an adapter that isn't readable. Once udev and driver are ruled out, libusb is what
 * remains of the fixes the readers give.
 */
function obstacle({ fix, hidraw, usb, driver, status }: PresentAdapter): string {
  if (fix === "udev") {
    const files = [hidraw?.file, usb?.file].filter(Boolean).join(", ");
    return `this user can't open it (${files}); it needs a udev rule`;
  }
  if (fix !== "driver") return "libusb is not installed (brew install libusb)";
  const state = status || "no status";
  return driver
    ? `Windows hasn't started it (${state}, ${driver} driver); WinUSB from Zadig fixes it`
    : `Windows has no working driver for it (${state}); WinUSB from Zadig fixes it`;
}

/** The status as a line of the activity log. */
export function statusSentence(status: AdapterStatus): string {
  if (!status.present) return "GameCube adapter: none plugged in (Wii U mode).";
  if (!status.readable) return `GameCube adapter: plugged in, but ${obstacle(status)}.`;
  // Linux has via and Windows has driver; a Mac has neither, so the brackets are dropped.
  const way = status.via ?? (status.driver && `${status.driver} driver`);
  return `GameCube adapter: plugged in, the game can read it${way ? ` (${way})` : ""}.`;
}
