/** What the user typed into the small window that opens from anywhere. */
export interface QuickTask {
  mode: "chat" | "agent";
  text: string;
  files: unknown[];
}

export interface VoiceTranscript {
  sessionId: string;
  /** Everything heard so far. */
  text: string;
  isFinal: boolean;
}

export interface VoiceDictationState {
  sessionId: string;
  status: "connecting" | "recording" | "error" | "idle";
  message?: string;
}

export interface VoiceCommitResult {
  success: boolean;
  mode: string;
  message: string;
}

export interface MicrophonePermission {
  status: "granted" | "denied" | "not-determined";
}
