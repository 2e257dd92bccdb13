import { isCoreSessionId } from "@riziro/shared/core-target";
import type { QuickTask } from "@riziro/shared/messages";
import { useStore } from "jotai";
import { useEffect } from "react";
import { draftTrayOf } from "../../attachments";
import { agentTrayOf } from "../../conversation/agent";
import { sendFirstMessage } from "../../conversation/chat";
import { aloud } from "../../lib/aloud";
import { fileOfBase64 } from "../../lib/base64";
import { desktopAPI } from "../../lib/desktop-api";
import { activeMainViewAtom, coreTargetStateAtom, createAgentSession, createSession } from "../../state";
import { openSession, type Store } from "../../state";
import { sendWhenShown } from "../../state/agents";
import { showAutomationAtom } from "../../state/automations/automations";
import { leaveTarget } from "../../state/core-target/leave-target";
import { showTodoAtom } from "../../state/planning/selected-todo";
import { startTodoSession } from "../../state/planning/start-todo-session";
import { pressShortcut } from "../../state/keys";
import { openSettingsAtom, shownConnectionAtom } from "../../state/settings/settings-dialog";
import { insertSpokenText } from "../dictation/insert-spoken-text";

/** Shows nothing; does in this window what the tray and the quick task ask for. */
export function DesktopCalls() {
  const store = useStore();
  useEffect(() => {
    const releases = [
      desktopAPI.onQuickTaskOpenSession((task) => void startQuickTask(store, task)),
      desktopAPI.onTrayCreateSession(({ mode }) => void createSession(store, mode)),
      desktopAPI.onTodoAgentSessionReady((started) => void startTodoSession(store, started)),
      desktopAPI.onShowPlanning(({ section, id }) => {
        if (id && section === "todos") store.set(showTodoAtom, id);
        else if (id && section === "automations") store.set(showAutomationAtom, id);
        else store.set(activeMainViewAtom, `planning-${section}`);
      }),
      desktopAPI.onShowConnection((connection) => {
        store.set(shownConnectionAtom, connection);
        store.set(openSettingsAtom, "bots");
      }),
      desktopAPI.onTerminalKeyPressed(() => pressShortcut("toggle-terminal")),
      desktopAPI.onVoiceDictationInsertText(({ text }) => void insertSpokenText(text)),
      desktopAPI.onCoreTargetWanted((id) => workWith(store, id)),
      desktopAPI.onTrayOpenAgentSession(({ sessionId, title }) => {
        const open = () => void openSession(store, { type: "agent", sessionId, title });
        if (isCoreSessionId(sessionId)) open();
        else workWith(store, "local", open);
      }),
    ];
    return () => releases.forEach((release) => release());
  }, [store]);
  return null;
}

function workWith(store: Store, targetId: string, goOn = () => {}): void {
  if (store.get(coreTargetStateAtom).currentId === targetId) return goOn();
  leaveTarget(store, async () => (await aloud("没能切换", desktopAPI.selectCoreTarget(targetId))) && goOn());
}

async function startQuickTask(store: Store, { mode, text, files }: QuickTask): Promise<void> {
  const given = files.map(({ data, filename, mediaType }) => fileOfBase64(data, filename, mediaType));
  if (mode === "agent") {
    const sessionId = await createAgentSession(store);
    // They lie in the draft until the message takes them along.
    if (sessionId && given.length > 0) agentTrayOf(sessionId).add(given);
    if (sessionId) sendWhenShown(store, { sessionId, message: text });
    return;
  }
  const conversationId = await createSession(store, "chat");
  if (conversationId && given.length > 0) draftTrayOf(conversationId).add(given);
  if (conversationId) await sendFirstMessage(store, conversationId, text);
}
