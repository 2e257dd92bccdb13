import type { VoiceDictationSettings, VoiceDictationUpdate } from "../settings";
import { push, request } from "./row";
import type {
  MicrophonePermission,
  QuickTask,
  VoiceCommitResult,
  VoiceDictationState,
  VoiceTranscript,
} from "./types/quick-input";

/** The quick-task window and voice dictation. */
export const quickInputMessages = {
  "quick-task:submit": request<[input: QuickTask], void>().as("submitQuickTask"),
  "quick-task:hide": request<[], void>().as("hideQuickTask"),
  "quick-task:reregister-global-shortcuts": request<[], Record<string, boolean>>().as("reregisterGlobalShortcuts"),
  /** A sentence for the person, where no program can have keys of the whole system. */
  "quick-task:why-no-global-shortcuts": request<[], string | null>().as("whyNoGlobalShortcuts"),
  "quick-task:open-session": push<[task: QuickTask]>().as("onQuickTaskOpenSession"),
  "quick-task:focus": push().as("onQuickTaskFocus"),

  "voice-dictation:get-settings": request<[], VoiceDictationSettings>().as("getVoiceDictationSettings"),
  "voice-dictation:update-settings": request<[updates: VoiceDictationUpdate], VoiceDictationSettings>().as(
    "updateVoiceDictationSettings",
  ),
  "voice-dictation:test-connection": request<
    [updates?: VoiceDictationUpdate | null],
    { success: boolean; message: string }
  >().as("testVoiceDictationConnection"),
  "voice-dictation:toggle": request<[], void>().as("composer.voice.toggle").as("toggleVoiceDictation"),
  "voice-dictation:start": request<[input: { sessionId: string }], void>().as("startVoiceDictation"),
  "voice-dictation:send-audio": request<[input: { sessionId: string; data: Uint8Array }], void>().as(
    "sendVoiceDictationAudio",
  ),
  "voice-dictation:stop": request<[input: { sessionId: string }], void>().as("stopVoiceDictation"),
  "voice-dictation:cancel": request<[input: { sessionId: string }], void>().as("cancelVoiceDictation"),
  "voice-dictation:commit": request<[input: { text: string }], VoiceCommitResult>().as("commitVoiceDictation"),
  "voice-dictation:hide": request<[], void>().as("hideVoiceDictation"),
  /** `isMoved` when the person has put the window somewhere else. */
  "voice-dictation:resize": request<[input: { height: number; isMoved?: boolean }], void>().as("resizeVoiceDictation"),
  "voice-dictation:check-mic-permission": request<[], MicrophonePermission>().as("checkMicrophonePermission"),
  "voice-dictation:request-mic-permission": request<[], MicrophonePermission>().as("requestMicrophonePermission"),
  "voice-dictation:shown": push().as("onVoiceDictationShown"),
  "voice-dictation:toggle-stop": push().as("onVoiceDictationToggleStop"),
  "voice-dictation:transcript": push<[transcript: VoiceTranscript]>().as("onVoiceDictationTranscript"),
  "voice-dictation:state": push<[state: VoiceDictationState]>().as("onVoiceDictationState"),
  "voice-dictation:insert-text": push<[insertion: { text: string }]>().as("onVoiceDictationInsertText"),
};
