/** Texts that go to an agent as the user's message when the user has not written one. */

/** For a turn whose message holds images and no text. */
export const IMAGE_ONLY_TURN_PROMPT =
  "用户这次只发来了图片，没有写文字任务。请一次性用 `Read` 工具读取全部图片，再结合此前的对话、用户最近的目标和图片内容，推断本轮最可能的意图，并直接完成这项任务。不要把描述图片当成默认目标，也不要先反问用户想做什么。只有上下文和图片加在一起仍不足以可靠推断任务时，才简短、客观地说明图片内容：可读的文字、界面元素或主体，以及关键事实。某张图片读取失败时，说明原因。";

/** What the conversation shows in the place of the next one. */
export const HANDOFF_REQUEST_TEXT = "帮我整理一份会话交接文档";

/** Asks for the document with which a fresh session takes the work over. The tags let code recognise the message. */
export const SESSION_HANDOFF_PROMPT = `<riziro_session_handoff>
请为本会话写一份交接文档，读者是一个**全新的、没有任何上下文的** Agent 会话。

硬要求：
- 直接把文档正文作为回复输出：不写文件，不调用工具，不加开场白和结束语。
- 使用中文 Markdown，全文不超过 1200 字；只写接手的人需要的内容，不复述对话过程。
- 不确定的内容宁可不写，不要编造；文件路径一律用相对路径。

严格按以下结构输出，某一节没有内容就写“无”：

## 目标
用一两句话说明本会话要达成什么。

## 已完成
逐条列出已经做完并且验证过的事。

## 关键决策
影响后续工作的选择，以及当时的理由。

## 已否决
试过或考虑过、最后放弃的方向，以及放弃的原因。这是最重要的一节：重走弯路是接手者最大的损失。

## 改动过的文件
列出涉及的文件，每个用一句话说明它的作用或改了什么。

## 未完成
明确还没有做完的事，以及卡在哪里。

## 下一步
接手后应该先做什么，按优先级排列。

## 约束与注意事项
不能忽略的权限、环境、命令和约定。
</riziro_session_handoff>`;
