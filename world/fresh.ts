import { vi } from "vitest";

/** Gives each test file modules of its own, in a process that many share: what one leaves in them, no other meets. */

type Modules = { idToModuleMap: Map<string, object>; removeModule(module: object): void };
declare global {
  var __vitest_worker__: { evaluatedModules: Modules };
}

vi.resetModules();
// That keeps what stood in for the modules that the last file replaced.
const { evaluatedModules } = globalThis.__vitest_worker__;
for (const [id, module] of evaluatedModules.idToModuleMap) {
  if (id.startsWith("mock:")) evaluatedModules.removeModule(module);
}
await import("./alone.ts");
