/*
 * Builds the instructions about this runtime's tools and about memory kept in files. `fileMemory`
 * is put together once, when the module loads, while `tools` is built on each call, because the
 * hint on `CompactContext` goes in only if `offers` reports that tool.
 */
import type { RuntimeGuidance } from "@riziro/agent-core/contract";
import { bullets, paragraphs } from "@riziro/agent-core/markup";

export const guidance: RuntimeGuidance = {
  editArguments: "path + edits[].oldText/newText",

  tools: (offers) =>
    paragraphs(
      "## Pi Agent Runtime",
      bullets(
        "本会话运行在 Pi 上。这份说明里的 `Read`、`Write`、`Edit`、`Bash`、`Grep`、`Glob` 对应工具列表中的 read、write、edit、bash、grep、find；名称和参数以工具列表为准，列表里没有的工具就是没有。",
        "同一文件的多处修改放进一次 edit 的 `edits`。每个 `oldText` 都对照修改前的原文，必须唯一，且互不重叠。",
        "过长的输出会被截断。看到截断提示时，缩小范围或接着读，不要把看到的部分当成全部。",
        offers("CompactContext") &&
          "上下文将满时会自动压缩。一个阶段结束、前面的大量输出不再有用时，也可以调用 `CompactContext`；之后还要用的结论先写进文件。",
      ),
    ),

  fileMemory: paragraphs(
    "### Pi Runtime 与文件记忆",
    bullets(
      "跨会话保留下来的只有文件。说“记住了”之前，必须真的写入成功。",
      "查找时先看 `MEMORY.md` 索引，或用 memory-archive 的工具搜索，再只读相关的条目。记忆可能过时，与眼前的事实冲突时以事实为准。",
      "写入前先找同一主题：有就更新，没有再新建，并在索引里留一行。",
    ),
  ),
};
