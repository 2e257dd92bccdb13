import { defineConfig } from "vitest/config";

const pageTests = ["src/renderer/**/*.test.{ts,tsx}", "src/bridge/**/*.test.ts"];

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: "unit",
          environment: "node",
          include: ["packages/*/src/**/*.test.ts", "src/**/*.test.ts", "tools/**/*.test.{ts,mjs}"],
          exclude: pageTests,
        },
      },
      { test: { name: "page", environment: "jsdom", css: true, include: pageTests } },
      {
        test: {
          name: "e2e",
          include: ["e2e/**/*.test.ts"],
          globalSetup: "e2e/frame/global-setup.ts",
          setupFiles: "e2e/frame/file-setup.ts",
          // Each starts a host, a browser and a display; more at once only make every one of them slower.
          maxWorkers: "50%",
          testTimeout: 180_000,
          hookTimeout: 60_000,
          expect: { poll: { timeout: 20_000 } },
        },
      },
    ],
  },
});
