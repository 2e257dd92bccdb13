/** A tool that Chat mode offers to models. */
export interface ChatToolMeta {
  id: string;
  name: string;
  description: string;
  params?: { name: string; type: string; description: string; required?: boolean }[];
  icon?: string;
  category: "builtin" | "custom";
  executorType?: string;
  systemPromptAppend?: string;
  httpConfig?: {
    method: string;
    urlTemplate: string;
    headers?: Record<string, string>;
    bodyTemplate?: string;
    resultPath?: string;
  };
}

export interface ChatToolInfo {
  meta: ChatToolMeta;
  enabled: boolean;
  /** False while something is missing that the tool needs, such as a key. */
  available: boolean;
}

export interface SystemPrompt {
  id: string;
  name: string;
  content: string;
  isBuiltin: boolean;
  updatedAt?: number;
}

export interface SystemPromptConfig {
  prompts: SystemPrompt[];
  defaultPromptId: string;
  appendDateTimeAndUserName: boolean;
}
