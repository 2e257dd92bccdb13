import { defineConfig } from "vitest/config";

/** Pure rules, which keep nothing between two tests. A process for each file would take longer than all of them. */
const ruleTests = ["packages/{shared,project-core,model-client}/src/**/*.test.ts"];
const pageTests = ["src/renderer/**/*.test.{ts,tsx}", "src/{bridge,page-visitor}/**/*.test.ts"];

/** No test may fail because the machine is busy. What a test waits for has limits of its own, which say what was missing. */
const patience = {
  setupFiles: ["tools/testing/patient-waits.ts"],
  testTimeout: 480_000,
  hookTimeout: 240_000,
  expect: { poll: { timeout: 60_000 } },
};

export default defineConfig({
  test: {
    silent: "passed-only",
    projects: [
      {
        test: {
          ...patience,
          setupFiles: [...patience.setupFiles, "tools/testing/running-test.ts"],
          name: "unit",
          environment: "node",
          include: ["packages/*/src/**/*.test.ts", "src/**/*.test.ts", "tools/**/*.test.{ts,mjs}"],
          exclude: [...ruleTests, ...pageTests],
        },
      },
      { test: { ...patience, name: "rules", environment: "node", isolate: false, include: ruleTests } },
      {
        // Each file has its own document in a process that others have used: to load the library anew takes longer than the tests.
        test: {
          ...patience,
          setupFiles: [...patience.setupFiles, "tools/testing/fresh-modules.ts"],
          name: "page",
          pool: "vmForks",
          environment: "jsdom",
          css: true,
          include: pageTests,
        },
      },
      {
        test: {
          ...patience,
          name: "e2e",
          include: ["e2e/**/*.test.ts"],
          globalSetup: "e2e/frame/global-setup.ts",
          setupFiles: [...patience.setupFiles, "e2e/frame/file-setup.ts"],
          // Each starts a host, a browser and a display; more at once only make every one of them slower.
          maxWorkers: "50%",
          // What they drive is new in each test. Loading the frame anew for each file would take longer than a start.
          isolate: false,
        },
      },
    ],
  },
});
