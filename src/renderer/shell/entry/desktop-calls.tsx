/*
 * Carries out in this window what arrives through desktopAPI: opening sessions, showing planning
 * or a connection, inserting dictated text, switching the core target. One effect subscribes to
 * all of it and releases it on unmount. Requests that name a target pass through workWith, which
 * goes on at once when that target is current and otherwise after a switch. A quick task takes its
 * own path of session, files and message, in that order, and is offered again in a toast when no
 * session came about.
 */
import type { PlanningPlace, QuickTask } from "@riziro/shared/messages";
import { useStore } from "jotai";
import { useEffect } from "react";
import { draftTrayOf } from "../../attachments";
import { agentTrayOf } from "../../conversation/agent";
import { sendDraft } from "../../conversation/chat";
import { aloud } from "../../lib/aloud";
import { fileOfBase64 } from "../../lib/base64";
import { noteArrival, notePlace } from "../../lib/hands";
import { toast } from "../../lib/toast";
import { desktopAPI } from "../../lib/desktop-api";
import { activeMainViewAtom, coreTargetStateAtom, createAgentSession, openSession, type Store } from "../../state";
import { sendWhenReady } from "../../state/agents";
import { showAutomationAtom } from "../../state/automations";
import { leaveTarget } from "../../state/core-target/leave-target";
import { showTodoAtom } from "../../state/planning/selected-todo";
import { startTodoSession } from "../../state/planning/start-todo-session";
import { leadBelowSettings, openSettingsAtom, shownConnectionAtom } from "../../state/settings/settings-dialog";
import { createFreeSession } from "../sidebar/new-session";
import { insertSpokenText } from "../dictation/insert-spoken-text";

/** Shows nothing; does in this window what the tray and the quick task ask for. Both are pressed by the person. */
export function DesktopCalls() {
  const store = useStore();
  useEffect(() => {
    const releases = [
      desktopAPI.onQuickTaskOpenSession((task) => void startQuickTask(store, task)),
      desktopAPI.onTrayCreateSession(({ mode }) => void createFreeSession(store, mode, notePlace())),
      desktopAPI.onTodoAgentSessionReady((started, targetId) =>
        workWith(store, targetId, () => void startTodoSession(store, started, noteArrival())),
      ),
      desktopAPI.onShowPlanning((place, targetId) => workWith(store, targetId, () => showPlanning(store, place))),
      desktopAPI.onShowConnection((connection) => {
        // Set before the dialog opens, so the bots section finds the connection at its first
        // render.
        store.set(shownConnectionAtom, connection);
        store.set(openSettingsAtom, "bots");
      }),
      desktopAPI.onVoiceDictationInsertText(({ text }) => void insertSpokenText(text)),
      desktopAPI.onCoreTargetWanted((id) => workWith(store, id)),
      desktopAPI.onTrayOpenAgentSession(({ sessionId, title, targetId = "local" }) =>
        workWith(store, targetId, () => void openSession(store, { type: "agent", sessionId, title }, notePlace())),
      ),
    ];
    // Each subscription hands back its own release. All of them must run, or a remount would
    // answer the same request twice.
    return () => releases.forEach((release) => release());
  }, [store]);
  return null;
}

function showPlanning(store: Store, { section, id }: PlanningPlace): void {
  if (id && section === "todos") store.set(showTodoAtom, id);
  else if (id && section === "automations") store.set(showAutomationAtom, id);
  else store.set(activeMainViewAtom, `planning-${section}`);
  leadBelowSettings(store);
}

/**
 * The switch is handed to leaveTarget as a callback, and goOn runs after it only if aloud yields
 * something truthy; otherwise the request is dropped. Without goOn the call is a plain switch.
 */
function workWith(store: Store, targetId: string, goOn = () => {}): void {
  if (store.get(coreTargetStateAtom).currentId === targetId) return goOn();
  leaveTarget(store, async () => (await aloud("没能切换", desktopAPI.selectCoreTarget(targetId))) && goOn());
}

async function startQuickTask(store: Store, task: QuickTask): Promise<void> {
  const { mode, text, files } = task;
  const given = files.map(({ data, filename, mediaType }) => fileOfBase64(data, filename, mediaType));
  // Noted before the first await, so it belongs to the moment the task came in and not to the
  // moment its session is ready.
  const place = notePlace();
  const sessionId = await (mode === "agent"
    ? createAgentSession(store, place)
    : createFreeSession(store, "chat", place));
  // Nothing has been sent or attached at this point, so the whole task can start over from the
  // toast.
  if (!sessionId) return offerAgain(store, task);
  // The given files lie in the draft until the message takes them along.
  if (given.length > 0) (mode === "agent" ? agentTrayOf : draftTrayOf)(sessionId).add(given);
  if (mode === "agent") sendWhenReady(store, { sessionId, message: text });
  else await sendDraft(store, sessionId, text);
}

/** The window in which it was written is empty by now. */
function offerAgain(store: Store, task: QuickTask): void {
  // One line for the text and one for each file name. An empty text is filtered out, so a task
  // with nothing but a.png reads "a.png" without a blank line above it.
  const description = [task.text, ...task.files.map(({ filename }) => filename)].filter(Boolean).join("\n");
  const action = { label: "再试一次", onClick: () => void startQuickTask(store, task) };
  toast.warning("快速任务还没有开始", { description, action, duration: Infinity });
}
