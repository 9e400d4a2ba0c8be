import { vi } from "vitest";

/** Gives each test file modules of its own, in a process that many share: what one leaves in them, no other meets. */

type Module = { meta?: object };
type Modules = { idToModuleMap: Map<string, Module>; removeModule(module: Module): void };
declare global {
  var __vitest_worker__: { evaluatedModules: Modules };
}

vi.resetModules();
// That keeps the modules that the last file replaced, and what stood in for them.
const { evaluatedModules } = globalThis.__vitest_worker__;
for (const [id, module] of evaluatedModules.idToModuleMap) {
  if (id.startsWith("mock:") || "mockedModule" in (module.meta ?? {})) evaluatedModules.removeModule(module);
}
await import("./alone.ts");
