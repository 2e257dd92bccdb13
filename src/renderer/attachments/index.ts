export { AttachButton } from "./attach-button";
export { AttachmentTiles } from "./attachment-tiles";
export { attachmentsIn, createAttachmentTray, entryOf, useTrayEntries, type AttachmentTray } from "./attachment-tray";
export { draftTrayOf, forgetDraftAttachments } from "./draft-attachments";
export { FileDropZone } from "./file-drop-zone";
export { conversationKeeper } from "./file-keeper";
export { forgetHeldFiles, readHeldFile, sessionKeeper } from "./held-files";
export { MessageAttachments } from "./message-attachments";
