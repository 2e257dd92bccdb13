import { push, request } from "./row";

export const quickInputMessages = {
  "quick-task:submit": request<[input: unknown]>().as("submitQuickTask"),
  "quick-task:hide": request().as("hideQuickTask"),
  "quick-task:reregister-global-shortcuts": request().as("reregisterGlobalShortcuts"),
  "quick-task:focus": push().as("onQuickTaskFocus"),

  "voice-dictation:get-settings": request().as("composer.voice.getSettings").as("getVoiceDictationSettings"),
  "voice-dictation:update-settings": request<[updates: unknown]>().as("updateVoiceDictationSettings"),
  "voice-dictation:test-connection": request<[updates: unknown]>().as("testVoiceDictationConnection"),
  "voice-dictation:toggle": request().as("composer.voice.toggle").as("toggleVoiceDictation"),
  "voice-dictation:start": request<[input: unknown]>().as("startVoiceDictation"),
  "voice-dictation:send-audio": request<[input: unknown]>().as("sendVoiceDictationAudio"),
  "voice-dictation:stop": request<[input: unknown]>().as("stopVoiceDictation"),
  "voice-dictation:cancel": request<[input: unknown]>().as("cancelVoiceDictation"),
  "voice-dictation:commit": request<[input: unknown]>().as("commitVoiceDictation"),
  "voice-dictation:hide": request().as("hideVoiceDictation"),
  "voice-dictation:resize": request<[input: unknown]>().as("resizeVoiceDictation"),
  "voice-dictation:check-mic-permission": request().as("checkMicrophonePermission"),
  "voice-dictation:request-mic-permission": request().as("requestMicrophonePermission"),
  "voice-dictation:shown": push().as("onVoiceDictationShown"),
  "voice-dictation:toggle-stop": push().as("onVoiceDictationToggleStop"),
  "voice-dictation:transcript": push<[payload: unknown]>().as("onVoiceDictationTranscript"),
  "voice-dictation:state": push<[payload: unknown]>().as("onVoiceDictationState"),
  "voice-dictation:insert-text": push<[payload: unknown]>().as("onVoiceDictationInsertText"),

  "quick-task:open-session": push<[payload: unknown]>().as("onQuickTaskOpenSession"),
};
