import { defineConfig } from "vitest/config";

export default defineConfig({
  test: {
    include: ["src/**/*.test.ts", "world/**/*.test.ts", "shell/**/*.test.ts", "tools/**/*.test.ts"],
    testTimeout: 20_000,
  },
});
