export { isImageAttachment, pictureTypeOf } from "./attachments";
export { wholePictureTypeOf } from "./whole-picture";
export { activeBranchIn, branchTo, pathFault, pathThrough, subtreeOf, treeSnapshot, versionsOf } from "./message-tree";
export { dayLine, QUESTION_TIMES_EXPLAINED, withQuestionTime } from "./question-time";
export type * from "./records";
export { createMessageSearch, snippetOf } from "./message-search";
export { checkedTitle, DEFAULT_CONVERSATION_TITLE, titleFromText } from "./titles";
