export { canonicalJson } from "./canonical-json";
export {
  branchTo,
  firstBranch,
  pathFault,
  subtreeOf,
  treeSnapshot,
  validPart,
  type MessageTree,
  type TreeMessage,
} from "./message-tree";
export type * from "./records";
export { searchPattern, snippetAround } from "./search-text";
export { DEFAULT_CONVERSATION_TITLE, titleFromText } from "./titles";
