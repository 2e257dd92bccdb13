/** Carries out what a person has written behind "/goal". */
import {
  getGoalControls,
  parseGoalCommand,
  type AgentGoal,
  type GoalCommand,
  type GoalSubcommand,
} from "@riziro/shared/goals";
import { partsOfDraft } from "@riziro/shared/quotes";
import type { AgentMessage } from "@riziro/shared/waiting-messages";
import { desktopAPI } from "../../../lib/desktop-api";
import { failureText } from "../../../lib/failure-text";
import { toast } from "../../../lib/toast";
import type { Store } from "../../../state";
import { goalAtomOf } from "../../../state/goals/goals";
import { whileHeldHere } from "../../composer/held-here";
import { buildMessageText, releaseFiles, returnToComposer } from "../sending/agent-message";
import { bindModel } from "../sending/bind-model";
import { goalDialogsOf } from "./goal-dialogs";

/**
 * An invalid command counts as one too, so that `runGoalCommand` can tell the person what is wrong
 * with it.
 */
export const isGoalCommand = ({ text }: AgentMessage): boolean => parseGoalCommand(text).type !== "not_goal";

/** It concerns a goal that is there already. */
export const isGoalSubcommand = (message: AgentMessage): boolean =>
  isGoalCommand(message) && parseGoalCommand(message.text).type !== "start";

/** Answers whether it was done. Otherwise the words go back to the composer, and a notice says why. */
export async function runGoalCommand(store: Store, sessionId: string, message: AgentMessage): Promise<boolean> {
  // The command is read from the person's own words, with quoted passages set apart. For a new
  // goal "compare prices" with one passage, the goal becomes those words, a blank line and the
  // passage.
  const { passages, words } = partsOfDraft(message.text);
  const command = parseGoalCommand(words);
  try {
    switch (command.type) {
      case "not_goal":
        return false;
      case "invalid":
        throw new Error(command.reason);
      case "start":
        // The goal begins with what the person wants, wherever it is shown.
        return await startGoal(store, sessionId, message, {
          ...command,
          goal: [command.goal, ...passages].join("\n\n"),
        });
    }
    // Only subcommands come this far, as the other kinds have returned or thrown above.
    await runSubcommand(store, sessionId, command.type);
    return true;
  } catch (error) {
    // Whatever fails below, from a missing goal to a rejected API call, arrives here and becomes a
    // notice and `false`.
    toast.error("Goal 命令没有执行", { description: failureText(error) });
    return false;
  }
}

async function runSubcommand(store: Store, sessionId: string, type: GoalSubcommand): Promise<void> {
  const { editor, isStatusOpen } = goalDialogsOf(sessionId);
  // Comes before the goal is looked up, because the status may also be opened when the session has
  // none.
  if (type === "status") return store.set(isStatusOpen, true);
  const goal = store.get(goalAtomOf(sessionId));
  if (!goal) throw new Error("当前会话没有 Goal");
  if (type === "edit") {
    if (!getGoalControls(goal).canEdit) throw new Error("Goal 正在运行或停止，请结束后编辑");
    // The editor gets the goal as it is now and compares its revision with the host's when saving.
    return store.set(editor, goal);
  }
  if (type === "clear") await desktopAPI.clearGoal(sessionId);
  if (type === "pause") await desktopAPI.pauseGoal(sessionId);
  if (type === "resume") await desktopAPI.resumeGoal(sessionId);
  if (type === "stop") await desktopAPI.stopGoal(sessionId);
}

type StartCommand = GoalCommand & { type: "start" };

async function startGoal(
  store: Store,
  sessionId: string,
  message: AgentMessage,
  command: StartCommand,
): Promise<boolean> {
  // Files and model are prepared before the present goal is looked at, so a failure here leaves
  // that goal untouched.
  const [files] = await Promise.all([buildMessageText(store, sessionId, message, ""), bindModel(store, sessionId)]);
  // Only the wrapping tags are taken off. If nothing but whitespace is left, the goal stays as
  // written, without a heading for attachments.
  const list = files.replace(/<\/?attached_files>/g, "").trim();
  const wanted = { ...command, goal: list ? `${command.goal}\n\n附件：\n${list}` : command.goal };
  const before = unfinished(await desktopAPI.getGoal(sessionId));
  if (before) {
    // Answering no also settles the promise of `askToReplace`, which would otherwise stay pending
    // with the question open.
    const giveBack = () => {
      returnToComposer(store, sessionId, message);
      store.get(goalDialogsOf(sessionId).replacement)?.answer(false);
    };
    if (!(await whileHeldHere(message, giveBack, askToReplace(store, sessionId, before)))) return false;
  }
  // The id ties the person's consent to this one goal. It is undefined when there was nothing to
  // replace.
  await replaceGoal(sessionId, wanted, before?.id);
  // Comes last, so that after a failed start the message still has its files.
  releaseFiles(message);
  return true;
}

/**
 * A completed goal counts as none, so a new one may follow it without a question.
 */
const unfinished = (goal: AgentGoal | null) => (goal && goal.status !== "completed" ? goal : undefined);

/** `confirmedId` is the unfinished goal that the person has given up for this one. */
async function replaceGoal(
  sessionId: string,
  { goal, contract }: Omit<StartCommand, "type">,
  confirmedId: string | undefined,
): Promise<AgentGoal> {
  // A run can outlast the status: a paused goal that still has an active run id counts as
  // stopping.
  const isStillStopping = ({ status, activeRunId }: AgentGoal) =>
    status === "stopping" || (status !== "active" && activeRunId !== undefined);
  // Asks the host anew each time, before anything is changed and again after stopping. With no
  // goal on either side, undefined equals undefined and passes; a goal that has appeared meanwhile
  // differs and throws.
  const confirmed = async () => {
    const current = unfinished(await desktopAPI.getGoal(sessionId));
    if (current?.id !== confirmedId) throw new Error("当前 Goal 已变化，请重新确认替换");
    if (current && isStillStopping(current)) throw new Error("Goal 正在停止，请等待结束后重试");
    return current;
  };
  const current = await confirmed();
  if (current?.status === "active") {
    await desktopAPI.stopGoal(sessionId);
    // A finished stop call is not taken as proof: clearing goes ahead only once the host no longer
    // reports the goal as active.
    if ((await confirmed())?.status === "active") throw new Error("Goal 正在停止，请等待结束后重试");
  }
  if (current) await desktopAPI.clearGoal(sessionId);
  return desktopAPI.startGoal(sessionId, goal, contract);
}

/** At once, also when it would have waited for a while. */
export async function retryGoal({ sessionId, status }: AgentGoal): Promise<void> {
  try {
    // An active goal is paused first, so that the resume sets it going anew. If the pause fails,
    // the resume is not tried.
    if (status === "active") await desktopAPI.pauseGoal(sessionId);
    await desktopAPI.resumeGoal(sessionId);
  } catch (error) {
    toast.error("Goal 没能继续", { description: failureText(error) });
  }
}

function askToReplace(store: Store, sessionId: string, before: AgentGoal): Promise<boolean> {
  const { replacement } = goalDialogsOf(sessionId);
  // The promise settles only through `answer`, which also takes the question off the screen. A
  // later second answer changes nothing, since a promise keeps its first result.
  return new Promise((resolve) =>
    store.set(replacement, {
      before,
      answer(isWanted) {
        store.set(replacement, null);
        resolve(isWanted);
      },
    }),
  );
}
