/** The machine, its shell, and the folders that the session was given. */
import { basename } from "node:path";
import { bullets, code, escapeMarkup, lines, paragraphs } from "@riziro/agent-core/markup";
import { AGENT_RUNTIMES } from "@riziro/shared/sessions";
import type { ProjectCandidate } from "../project-candidates";
import type { PromptContext } from "../prompt-context";

/**
 * Platforms without an entry, such as linux, get POSIX in the heading and /bin/sh as the default
 * shell below.
 */
const headings: Record<string, string> = { win32: "Windows", darwin: "macOS" };
const defaultShells: Record<string, string> = { win32: "PowerShell（由运行时检测）", darwin: "/bin/zsh" };

export function buildPlatformSection(context: PromptContext): string {
  const { platform, shellPath, runtime, cwd, workspace } = context;
  // True only when no shell path is known and the runtime's record does not mark a shell as
  // needed. With that mark, a missing path falls through to the platform's default: on linux the
  // text then names /bin/sh, and without the mark it says shell_not_found.
  const lacksShell = !shellPath && !AGENT_RUNTIMES[runtime].needsShell;
  const shell = shellPath ?? (lacksShell ? "Bash 不可用（shell_not_found）" : (defaultShells[platform] ?? "/bin/sh"));
  const isProject = workspace?.storage.mode === "project";
  // In project mode cwd is the root and the agent is told to look no further. Otherwise cwd proves
  // nothing about where a project lies, and the text warns against assuming a src folder there.
  const where = isProject
    ? `当前 Agent cwd：${cwd}；**这就是项目根**，相对路径都落在项目里。任务涉及项目文件时才查看实际的目录结构；不要另找根目录，也不要再建一层项目文件夹。`
    : `当前 Agent cwd：${cwd}。任务涉及项目文件时才去确认项目根；不要因为有 cwd，就假定根目录下有 \`src\` 或测试文件。`;
  const candidates = buildProjectCandidateLines(context.projectCandidates, isProject);

  // Bullets for the platform, chosen by early return: Windows first, then whatever is not macOS,
  // then macOS. The middle case gets only the platform, the shell, the root and the candidates.
  const own = (): string[] => {
    if (platform === "win32") {
      return [
        `当前平台：Windows（win32）。当前 Agent shell：${shell}。`,
        "只使用运行时提供的 Windows shell 和路径格式；它给出路径转换规则时，严格照做。",
        where,
        candidates,
        "命令语法和路径规则以运行时实际的 shell 为准，不照搬其他 shell 的命令。",
      ];
    }
    if (platform !== "darwin") return [`当前平台：${platform}。当前 Agent shell：${shell}。`, where, candidates];
    // Keeps the agent from trying other shells when there is none. The remaining macOS advice is
    // given in either case.
    const note = lacksShell
      ? "Bash 工具现在无法运行，不要退回去猜 zsh 或 sh，先向用户报告 shell_not_found。"
      : "POSIX 命令通过该 shell 的非交互 `-c` 执行。";
    return [
      `当前平台：macOS（darwin）。当前 Agent shell：${shell}；${note}`,
      "这是 POSIX shell 环境，只用它的命令和路径写法；不把其他系统的命令、路径或环境变量当成事实。",
      where,
      candidates,
      "macOS 图形界面进程的 PATH 可能比终端短：优先用 Riziro 给出的绝对路径和 `git -C <root> ...`，bun、node、git 以当前 shell 实际找到的为准。",
    ];
  };
  // The argument names of Edit come from the context, because they differ between runtimes and the
  // text must name the ones that this runtime accepts.
  return paragraphs(
    `## 当前平台与项目路径（${headings[platform] ?? "POSIX"}）`,
    bullets(
      ...own(),
      "Edit 是精确的文本替换。提示找不到 oldText/old_string 时，立即重读文件当前的那一段，核对空格、缩进和换行后再试；不要沿用失败那次的内容。",
      `Edit 的参数是 \`${context.guidance.editArguments}\`，不要混用其他运行时的参数名。`,
      "目录检查、`git diff --check`、类型检查和测试逐条运行，不要用 `;` 连成一条命令，否则看不出是哪一步失败。",
    ),
  );
}

function buildProjectCandidateLines(candidates: readonly ProjectCandidate[], isProject: boolean): string {
  // No candidates still yields a sentence, so the platform list always says how the root is to be
  // found.
  if (candidates.length === 0) {
    return isProject
      ? "cwd 就是项目根，不必探测其他候选；子仓库按实际的目录结构判断。"
      : "Riziro 没有检测到项目候选；任务涉及项目文件时，再查看实际的目录结构并确定根目录。";
  }
  return lines(
    isProject
      ? "以下候选来自附加目录或项目本身；与 cwd 相同的那个就是本项目，根目录就是 cwd，不要切换："
      : "Riziro 检测到以下项目候选；按项目名、目录名、包名、Git remote 或类型区分，恰好一个匹配时才直接使用它的绝对根目录：",
    ...candidates.map((candidate) => `${candidateLine(candidate)}，目录名 ${code(basename(candidate.rootPath))}`),
  );
}

/**
 * Used both in the platform bullets and in the block of detected candidates. The leading spaces
 * nest the line under the bullet that introduces it.
 */
function candidateLine({ name, type, rootPath, packageName, repositoryRoot, gitRemote }: ProjectCandidate): string {
  const details = [
    rootPath,
    packageName && `package=${packageName}`,
    repositoryRoot && `repo=${repositoryRoot}`,
    gitRemote && `remote=${gitRemote}`,
  ];
  // Absent details drop out: a name app, type node, path /w/app and package app give
  // app（node）：/w/app，package=app. Escaping comes last, so every field passes through it.
  return `  - ${escapeMarkup(`${name}（${type}）：${details.filter(Boolean).join("，")}`)}`;
}

export const buildAttachedFilesBlock = ({ attachedFiles }: PromptContext): string =>
  attachedFiles.length === 0
    ? ""
    : lines(
        "<attached_files>",
        "用户把这些文件附加给了当前会话或它的工作区。需要时直接按绝对路径读取，不要先复制到当前工作目录。",
        ...attachedFiles.map((path, index) => `  <file index="${index + 1}">${escapeMarkup(path)}</file>`),
        "</attached_files>",
      );

export function buildAttachedDirectoriesBlock({
  additionalDirectories,
  projectCandidates,
  workspace,
}: PromptContext): string {
  // Without attached directories there is no block, even if candidates were found;
  // buildPlatformSection lists those in any case.
  if (additionalDirectories.length === 0) return "";
  const directories = lines(
    "<attached_directories>",
    "这些目录已由 Riziro 授权给当前会话，和当前工作目录同属于用户允许访问的范围。",
    "如需读取或修改这些目录中的内容，请直接使用绝对路径，不要先复制到当前工作目录。",
    ...additionalDirectories.map(
      (path, index) => `  <directory index="${index + 1}">${escapeMarkup(path)}</directory>`,
    ),
    "</attached_directories>",
  );
  // In project mode the root is already settled, so this returns before the candidates are
  // considered. Listing them with the rules for choosing one would contradict the statement that
  // cwd is the root.
  if (workspace?.storage.mode === "project") {
    return paragraphs(
      directories,
      lines(
        `<workspace_project_root>${escapeMarkup(workspace.storage.rootPath)}</workspace_project_root>`,
        "当前 cwd 就是这个项目的根目录。用户提到 repo、仓库、项目、Vault、Obsidian、笔记库或“这里”时，指的都是它。不要从附加目录推断项目根：附加目录和会话运行目录都不是项目根，附加目录只是扩大了允许读写的范围。",
      ),
    );
  }
  // From here on the workspace is no project, or there is none, and a project can only be found
  // among the candidates. With none of those, the directories stand alone.
  if (projectCandidates.length === 0) return directories;
  return paragraphs(
    directories,
    lines("<detected_project_candidates>", ...projectCandidates.map(candidateLine), "</detected_project_candidates>"),
    lines(
      "用户提到“repo、仓库、项目、Vault、Obsidian、笔记库、这里”之类的说法时，必须先查看以上候选：",
      "1. 每行的根目录就是要读取或操作的绝对路径，不能用附加目录、当前 cwd 或另一个候选代替。",
      "2. 按项目名、包名、git remote、项目类型和所属仓库来区分。",
      "3. 语义上恰好一个候选匹配时才直接使用；没有或有多个匹配时才向用户询问路径。不要因为 cwd 里没有项目，就忽略已授权附加目录中的候选。",
    ),
  );
}
