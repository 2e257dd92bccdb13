import type { CoreResourceScope, CoreTargetSnapshot } from "@riziro/shared/core-target";
import { isImageAttachment, type ChatAttachment } from "@riziro/shared/conversations";
import { hasCode, PDF_WITHOUT_TEXT } from "@riziro/shared/failures";
import { desktopAPI } from "../lib/desktop-api";
import { base64Of } from "../lib/base64";
import { failureText } from "../lib/failure-text";
import { isCoreReady, servesChat } from "../state/core-target/core-rules";

/** Where the files of a message lie until it is sent. */
export interface FileKeeper {
  /** `forModels`: a picture that is too large for some, as all take it. */
  save(file: File, mediaType: string, forModels?: Blob): Promise<ChatAttachment>;
  delete(attachment: ChatAttachment): Promise<void>;
  /** An agent is told its files by name, and takes folders too. Nothing comes of what has no path on this machine. */
  forAgent?: {
    /** Answers where the agent finds it. */
    takeFolder(folder: File): Promise<string | undefined>;
    /** A large file stays where it lies. Absent where the agent works on another machine. */
    referTo?(file: File): Promise<ChatAttachment | undefined>;
  };
  /** Why a model will get nothing of the file's content. */
  problemOf?(attachment: ChatAttachment): Promise<string | undefined>;
}

/** The host, which keeps a file that a stored message names, and the text that it has found in one. */
export const conversationKeeper = (conversationId: string): FileKeeper => ({
  async save(file, mediaType, forModels) {
    const data = await base64Of(file);
    const smaller = forModels && { forModels: await base64Of(forModels) };
    for (;;) {
      const scope = await whenServed(conversationId);
      try {
        const input = { conversationId, filename: file.name, mediaType, data, ...smaller };
        return (await desktopAPI.saveAttachment(input, scope)).attachment;
      } catch (error) {
        // Nothing was sent: the window has turned to another Core in that moment.
        if (!hasCode(error, "WINDOW_HAS_TURNED")) throw error;
      }
    }
  },
  delete: async ({ localPath }) => void (await desktopAPI.deleteAttachment(localPath)),
  async problemOf({ localPath, mediaType }) {
    if (isImageAttachment(mediaType)) return undefined;
    return desktopAPI.extractAttachmentText(localPath).then(
      (text) => (text.trim() ? undefined : "文件里没有文字"),
      async (error: unknown) => {
        const core = await desktopAPI.listCoreTargets();
        // Who cannot be asked, or has been left meanwhile, says nothing about the file.
        const isAnswer = isCoreReady(core) && servesChat(core, conversationId);
        return isAnswer ? readableProblem(failureText(error)) : undefined;
      },
    );
  },
});

/** While the window works with another Core than the conversation's, a file waits for its return. Answers what it is sent to. */
function whenServed(conversationId: string): Promise<CoreResourceScope> {
  return new Promise((resolve, reject) => {
    const look = (core: CoreTargetSnapshot) => {
      if (!servesChat(core, conversationId)) return;
      release();
      resolve({ targetId: core.currentId, generation: core.generation });
    };
    const release = desktopAPI.onCoreTargetChanged(look);
    desktopAPI.listCoreTargets().then(look, reject);
  });
}

/** Why a document gave no text, where the host says it as its reader does. */
const readableProblem = (problem: string) =>
  problem.includes(PDF_WITHOUT_TEXT) ? "里面只有图片，没有文字。可以把需要的页面截图发给模型" : problem;
