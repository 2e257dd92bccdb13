/** Words in the answers of tools by which pages know what has happened. Transcripts keep them. */
export const STARTED_IN_BACKGROUND = "已在后台启动，任务 ID";
export const SEARCH_SUMMARY = "**概要：** ";
export const NOTHING_FOUND = "未找到相关结果。";
