import { readdirSync, readFileSync } from "node:fs";
import { defineConfig } from "vitest/config";
import { patienceMs } from "./tools/testing/patience.mjs";

/** Each has a process of its own: others would meet what their hosts still do, or the modules that they have replaced. */
const apart = [
  "src/main/stories/**/*.test.ts",
  "tools/torture/**/*.test.ts",
  // What a process has loaded stays loaded, and it remembers every damage.
  "packages/agent-core/src/preload/*.test.ts",
  "packages/desktop/src/network/system-certificates.test.ts",
  "src/main/application/shell/damage-notices.test.ts",
  ...["packages", "src"].flatMap(testsThatReplaceModules),
];
const pageTests = ["src/renderer/**/*.test.{ts,tsx}", "src/{bridge,page-visitor}/**/*.test.ts"];

/** No test may fail because the machine is busy. What a test waits for has limits of its own, which say what was missing. */
const patience = {
  setupFiles: ["tools/testing/patient-waits.ts"],
  testTimeout: 480_000,
  hookTimeout: 240_000,
  expect: { poll: { timeout: patienceMs } },
};

const hostTests = {
  ...patience,
  setupFiles: [...patience.setupFiles, "tools/testing/running-test.ts", "tools/testing/as-found.ts"],
};

export default defineConfig({
  test: {
    silent: "passed-only",
    projects: [
      { test: { ...hostTests, name: "apart", include: apart, exclude: pageTests } },
      {
        // To start a process and to load the libraries anew for each file would take longer than all of these tests.
        test: {
          ...hostTests,
          name: "unit",
          include: ["packages/*/src/**/*.test.ts", "src/**/*.test.ts", "tools/**/*.test.{ts,mjs}"],
          exclude: [...apart, ...pageTests],
          isolate: false,
        },
      },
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

function testsThatReplaceModules(folder: string): string[] {
  return readdirSync(folder, { recursive: true, encoding: "utf8" })
    .map((file) => `${folder}/${file.replaceAll("\\", "/")}`)
    .filter((file) => file.endsWith(".test.ts") && /\bvi\.(mock|doMock)\(/.test(readFileSync(file, "utf8")));
}
