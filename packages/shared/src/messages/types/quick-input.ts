/** What the user typed into the small window that opens from anywhere. */
export interface QuickTask {
  mode: "chat" | "agent";
  text: string;
  files: QuickTaskFile[];
}

export interface QuickTaskFile {
  filename: string;
  mediaType: string;
  /** As base64. */
  data: string;
}

export interface VoiceTranscript {
  sessionId: string;
  /** Everything heard so far. */
  text: string;
  isFinal: boolean;
}

export interface VoiceDictationState {
  /** Without one it is about the whole window. */
  sessionId?: string;
  status: "connecting" | "recording" | "error" | "idle";
  message?: string;
}

export interface VoiceCommitResult {
  success: boolean;
  mode: string;
  message: string;
  /** Why nothing could be pasted. */
  error?: string;
}

export interface MicrophonePermission {
  status: "granted" | "denied" | "not-determined";
}
