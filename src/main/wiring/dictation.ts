/*
 * Creates dictation and ties it to the app's life: its handlers are registered at once, prepare is
 * queued for after the start, and close is queued for the quit.
 */
import { createDictation, SPEECH_ADDRESS } from "../application/dictation";
import type { Areas } from "./areas";

export function wireDictation({ addresses, desktop, settings, startup, quit, shell, services }: Areas) {
  const dictation = createDictation({
    desktop,
    settings,
    http: services.channels.http,
    address: addresses.speech || SPEECH_ADDRESS,
    focusedWindow: shell.focusedWindow,
    // Looked up at each call, because the primary window may not exist yet.
    mainWindow: () => shell.appWindows.primary()?.window,
  });
  dictation.registerHandlers(desktop);
  startup.push({ label: "createVoiceDictationWindow", kind: "after-start", afterMs: 1000, run: dictation.prepare });
  quit.services.push({ label: "voiceDictation", run: dictation.close });
  return dictation;
}
