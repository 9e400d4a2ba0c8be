import { showError } from "./message-bar.ts";

type Page = { show(): void; hide?(): void };

export type LazyPage<Module> = Required<Page> & {
  /** The page's module, or null while it has never been shown. */
  loaded(): Module | null;
  /** Fetches the module for whoever needs it before the page is shown. */
  load(): Promise<Module>;
};

/** A page whose code is fetched when it is first shown, so that the launcher's first picture never waits for it. */
export function lazyPage<Module extends Page>(fetchModule: () => Promise<Module>): LazyPage<Module> {
  let module: Module | null = null;
  let wanted = false;
  let shown = false;

  async function load(): Promise<Module> {
    module ??= await fetchModule();
    return module;
  }

  // The player may have left, and come back, while the code was on its way.
  function follow(): void {
    if (!module || shown === wanted) return;
    shown = wanted;
    if (shown) module.show();
    else module.hide?.();
  }

  return {
    load,
    loaded: () => module,
    show() {
      wanted = true;
      if (module) follow();
      else load().then(follow).catch(showError);
    },
    hide() {
      wanted = false;
      follow();
    },
  };
}
