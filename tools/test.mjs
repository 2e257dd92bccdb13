/**
 * `npm test`: everything that can run side by side first, then the real application, as soon as there is room for it.
 * Words after it choose a part:
 * `npm test -- types lint`, `npm test -- unit src/main/models/chat`, `npm test -- e2e sidebar`.
 * VITEST_MAX_WORKERS=6 runs so many test files at once, and RIZIRO_E2E_AT_ONCE=1 does not wait until there is room.
 */
import { spawn } from "node:child_process";
import { mkdirSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { cpus, tmpdir } from "node:os";
import path from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { prepareToCheck, prepareToTest } from "./setup/prepare.mjs";
import { projectFolder } from "./setup/project.mjs";

const resultsFolder = path.join(projectFolder, "dist/test-results");

const words = process.argv.slice(2);
const parts = words.filter((word) => ["types", "lint", "format", "unit", "e2e"].includes(word));
const filters = words.filter((word) => !parts.includes(word));
const places = filters.length > 0 ? filters : ["."];
if (filters.length > 0 && parts.length === 0) {
  console.error("用法：npm test -- [types] [lint] [format] [unit] [e2e] [文件或文件夹 …]");
  process.exit(2);
}

const vitest = (name, ...projects) => ({
  results: path.join(resultsFolder, `${name}.json`),
  command: [
    "vitest/vitest.mjs",
    "run",
    ...filters,
    ...projects.map((project) => `--project=${project}`),
    "--reporter=default",
    "--reporter=json",
    `--outputFile.json=${path.join(resultsFolder, `${name}.json`)}`,
  ],
});
/** The compiler that is a program of its own: it needs a quarter of the time of the one that ESLint reads files with. */
const types = (part) => typesOf(`tsconfig.${part}.json`);
const typesOf = (project) => ({ command: ["typescript-native/bin/tsc", "-p", project] });

const lint = (title, ...options) => ({
  part: "lint",
  title,
  command: ["eslint/bin/eslint.js", ...options, "--max-warnings=0"],
});
/** Together they look at everything. The rules for React take as long as all others. */
const lints =
  filters.length > 0
    ? [lint("代码规则", ...filters)]
    : [lint("代码规则（页面）", "src/renderer"), lint("代码规则（其余）", ".", "--ignore-pattern", "src/renderer")];

const sideBySide = [
  { part: "types", title: "类型（共享部分）", ...types("shared") },
  { part: "types", title: "类型（主进程）", ...types("host") },
  { part: "types", title: "类型（页面）", ...types("page") },
  { part: "types", title: "类型（测试和工具）", ...types("tools") },
  { part: "types", title: "类型（插件的例子）", ...typesOf("docs/plugins/jsconfig.json") },
  ...lints,
  {
    part: "lint",
    title: "代码规则（异步）",
    command: ["oxlint/bin/oxlint", "--type-aware", "--no-error-on-unmatched-pattern", ...places],
  },
  {
    part: "format",
    title: "代码格式",
    command: ["prettier/bin/prettier.cjs", "--check", "--log-level=warn", ...places],
  },
  { part: "unit", title: "单元测试", ...vitest("unit", "apart", "unit", "page") },
];
const application = { part: "e2e", title: "真实应用", ...vitest("e2e", "e2e") };
const isWanted = ({ part }) => parts.length === 0 || parts.includes(part);

await (isWanted(application) ? prepareToTest() : prepareToCheck());
mkdirSync(resultsFolder, { recursive: true });
// What tests leave behind goes with the run. Its name is short, since the paths of sockets may not be long.
const temporaryFolder = mkdtempSync(path.join(tmpdir(), "rz-"));
process.once("exit", () => {
  try {
    rmSync(temporaryFolder, { recursive: true, force: true, maxRetries: 3 });
  } catch (error) {
    console.error(`临时文件没有删掉：${error.message}`);
  }
});
for (const signal of ["SIGINT", "SIGTERM"]) process.once(signal, () => process.exit(1));

const others = Promise.all(sideBySide.filter(isWanted).map((check) => run(check)));
const driven = isWanted(application) && processorsAreFree(others).then(() => run(application, { shown: true }));
const counts = [...(await others), ...(driven ? [await driven] : [])];

// Once more where everybody looks: at the end.
for (const { title, message } of counts.flatMap(({ failures = [] }) => failures))
  console.log(`\n✗ ${title}\n${message}`);
const sum = (key) => counts.reduce((total, count) => total + count[key], 0);
console.log(`\n${sum("passed")} passed, ${sum("failed")} failed`);
process.exitCode = sum("failed") > 0 ? 1 : 0;

/** The last of the other checks are a few long ones. Resolves when half of the processors rest, or all others have ended. */
async function processorsAreFree(others) {
  if (process.env.RIZIRO_E2E_AT_ONCE) return;
  let haveEnded = false;
  void others.then(() => (haveEnded = true));
  while (!haveEnded) {
    const busy = followProcessors();
    await Promise.race([others, wait(5_000, undefined, { ref: false })]);
    if (busy() < 0.5) return;
  }
}

/** Returns how much of the time since then all processors together have worked. */
function followProcessors() {
  const restedMs = () => cpus().reduce((total, { times }) => total + times.idle, 0);
  const [rested, startedAt] = [restedMs(), performance.now()];
  return () => 1 - (restedMs() - rested) / ((performance.now() - startedAt) * cpus().length);
}

/** Shows a check's output as it comes, or only when it failed. */
async function run({ title, command: [program, ...args], results }, { shown = false } = {}) {
  if (shown) console.log(`\n── ${title} ──`);
  if (results) rmSync(results, { force: true });
  const startedAt = performance.now();
  const busy = followProcessors();
  const child = spawn(process.execPath, [path.join("node_modules", program), ...args], {
    cwd: projectFolder,
    stdio: ["ignore", shown ? "inherit" : "pipe", shown ? "inherit" : "pipe"],
    env: { ...process.env, TMPDIR: temporaryFolder, ...(process.stdout.isTTY && { FORCE_COLOR: "1" }) },
  });
  const output = [];
  child.stdout?.on("data", (data) => output.push(data));
  child.stderr?.on("data", (data) => output.push(data));
  const code = await new Promise((resolve) => child.once("close", resolve));
  const seconds = ((performance.now() - startedAt) / 1000).toFixed(1);
  const load = results ? `，处理器忙 ${Math.round(busy() * 100)}%` : "";

  const count = countOf(results, code === 0);
  const isFine = code === 0 && count.failed === 0;
  const printed = Buffer.concat(output).toString().trim();
  if (!shown && !isFine) console.log(`\n── ${title} ──\n${printed}\n`);
  // What fails outside a test, such as a hook, is only told in the last words.
  if (!isFine && !count.failures?.length)
    count.failures = [{ title, message: printed.split("\n").slice(-40).join("\n") }];
  console.log(`${isFine ? "✓" : "✗"} ${title}（${seconds} 秒${load}）`);
  return count;
}

/** A check without single tests counts as one; a test run that fails outside its tests counts as a failure too. */
function countOf(results, isFine) {
  if (!results) return isFine ? { passed: 1, failed: 0 } : { passed: 0, failed: 1 };
  try {
    const { numPassedTests, numFailedTests, testResults } = JSON.parse(readFileSync(results, "utf8"));
    return {
      passed: numPassedTests,
      failed: isFine ? 0 : Math.max(1, numFailedTests),
      failures: testResults.flatMap(failuresIn),
    };
  } catch {
    return { passed: 0, failed: 1 };
  }
}

function failuresIn({ name, message, assertionResults }) {
  const file = path.relative(projectFolder, name);
  if (assertionResults.some(({ status }) => status === "pending"))
    return [{ title: file, message: "没有运行完：它的进程意外结束了" }];
  const failed = assertionResults.filter(({ status }) => status === "failed");
  if (failed.length === 0) return message ? [{ title: file, message: shortened(message) }] : [];
  return failed.map(({ fullName, failureMessages }) => ({
    title: `${file}：${fullName}`,
    message: shortened(failureMessages.join("\n")),
  }));
}

function shortened(text) {
  return text.split("\n").slice(0, 12).join("\n");
}
