/** What git has done, as its log of HEAD names it. */
export const COMMITTED = /^(commit(?! \(merge\))|cherry-pick|revert)\b/;
/** HEAD may stand elsewhere since, with other files. A merge mostly brings what others have committed. */
export const MOVED = /^(checkout|pull|rebase|reset|am|merge|commit \(merge\))(?!\w)/;
