/**
 * The presets that everybody has. They are read from here and never written. Raise the version with the content:
 * references pin it.
 */
import { TOOL_GROUP_IDS, type ToolGroupId } from "../product-tools";
import { SUPPRESSIBLE_PROMPT_SECTIONS, type AgentPreset } from "./preset";
import { CODE_PROMPT_SECTIONS, MINIMAL_PROMPT_SECTIONS, STANDARD_PROMPT_SECTIONS } from "./prompt-sections";

export const BUILTIN_PRESET_STANDARD = "standard";
const BUILTIN_PRESET_CODE = "code";
const BUILTIN_PRESET_MINIMAL = "minimal";

const builtin = { isBuiltin: true, scope: "builtin-meta", createdAt: 0, updatedAt: 0 } as const;

const offInCode: readonly ToolGroupId[] = ["automation", "browser", "clipboard", "ppt-materials"];

export const BUILTIN_AGENT_PRESETS: readonly Readonly<AgentPreset>[] = [
  {
    ...builtin,
    id: BUILTIN_PRESET_STANDARD,
    name: "标准",
    version: "1.2.0",
    description: "默认工作模式：保留当前运行时可用的完整能力，适合复杂研发、调研、文档和跨模块任务",
    promptSections: STANDARD_PROMPT_SECTIONS,
  },
  {
    ...builtin,
    id: BUILTIN_PRESET_CODE,
    name: "代码",
    version: "1.5.0",
    description: "严格研发模式：保留文件预览、网页检索和既有图片输出，关闭自动化、浏览器、剪贴板、PPT 交付与生图",
    effort: "high",
    promptSections: CODE_PROMPT_SECTIONS,
    disabledToolGroups: offInCode,
    // The group stays, since it also shows images that exist already.
    disabledTools: ["generate_image", "create_skin"],
  },
  {
    ...builtin,
    id: BUILTIN_PRESET_MINIMAL,
    name: "极简",
    version: "1.3.0",
    description:
      "本地快速完成模式：关闭全部产品能力组，只保留基础文件、命令与必要交互工具，不使用网页、自动化、记忆或协作能力",
    promptSections: MINIMAL_PROMPT_SECTIONS,
    suppressPromptSections: SUPPRESSIBLE_PROMPT_SECTIONS,
    disabledToolGroups: TOOL_GROUP_IDS,
  },
];
