import { build } from "./build.mjs";
import { dependencies } from "./dependencies.mjs";
import { oneAtATime } from "./one-at-a-time.mjs";
import { handOverToOwnNode } from "./own-node.mjs";
import { projectFolder } from "./project.mjs";
import { SetupError } from "./run.mjs";
import { systemPackages, systemPackagesForTests } from "./system-packages.mjs";

// Unheard, this signal opens the debugger of a command that may run all day to every user of the machine.
if (process.platform !== "win32") process.on("SIGUSR1", () => {});

/**
 * Installs and builds what a command needs and is not there yet. Every step knows whether it is done, so that this
 * costs milliseconds when nothing is missing.
 */
async function prepare(lines) {
  const isReady = () => lines.flat().every((step) => step.isDone());
  if (isReady()) return;
  await oneAtATime(projectFolder, {
    work: async () => {
      const outcomes = await Promise.allSettled(lines.map(runLine));
      const failure = outcomes.find(({ status }) => status === "rejected");
      if (failure) throw failure.reason;
    },
    whenWaiting: () => console.log("另一个命令正在准备 Riziro，请稍候……"),
  });
}

async function runLine(steps) {
  for (const step of steps) {
    if (step.isDone()) continue;
    if (step.notice) console.log(step.notice);
    await step.run();
  }
}

async function orExplain(preparation) {
  try {
    await preparation;
    await handOverToOwnNode();
  } catch (error) {
    if (!(error instanceof SetupError)) throw error;
    console.error(error.message);
    process.exit(1);
  }
}

// The steps of one line need each other; the lines run side by side.
export const prepareToStart = () => orExplain(prepare([[dependencies, build], [systemPackages]]));
export const prepareToDevelop = () => orExplain(prepare([[dependencies], [systemPackages]]));
export const prepareToTest = () => orExplain(prepare([[dependencies, build], [systemPackagesForTests]]));
export const prepareToCheck = () => orExplain(prepare([[dependencies], [systemPackagesForTests]]));
