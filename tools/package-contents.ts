/** What of a built launcher goes into its package, and where. */

export const IN_ARCHIVE = ["main.cjs", "updater.cjs", "preload.cjs", "package.json", "page", "workers"];

/** Programs outside the launcher read some of these, so they lie beside its archive and not in it. */
export const BESIDE_ARCHIVE = ["data", "scripts", "changelog.json"];
