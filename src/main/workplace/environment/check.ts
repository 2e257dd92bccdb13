/** Whether this machine has what agents need, told to the person with a place to get it. */
import type { EnvironmentCheckResult } from "@riziro/shared/messages";
import { detectGit, detectNodeRuntime, type FindInShell } from "./detect-programs";
import type { Machine } from "./machine";

/**
 * Both the folder and the file name in the darwin and win32 links are built from this number, so
 * one change moves them together. The linux entry is a page and does not follow it.
 */
const nodeVersion = "22.13.1";
const nodeDownloads: Partial<Record<NodeJS.Platform, string>> = {
  darwin: `https://nodejs.org/dist/v${nodeVersion}/node-v${nodeVersion}.pkg`,
  win32: `https://nodejs.org/dist/v${nodeVersion}/node-v${nodeVersion}-x64.msi`,
  linux: "https://nodejs.org/zh-cn/download",
};
const gitDownloads: Partial<Record<NodeJS.Platform, string>> = {
  darwin: "https://git-scm.com/download/mac",
  win32: "https://github.com/git-for-windows/git/releases/latest",
  linux: "https://git-scm.com/download/linux",
};

export async function checkEnvironment(machine: Machine, findInShell: FindInShell): Promise<EnvironmentCheckResult> {
  console.info("[环境检测] 开始检测运行环境...");
  const [node, git] = await Promise.all([detectNodeRuntime(machine, findInShell), detectGit(machine, findInShell)]);
  // A program that was found but gave no version counts as not installed, and its `version` key is
  // left out rather than set to null.
  const nodejs = {
    installed: node.available,
    ...(node.version && { version: node.version }),
    meetsMinimum: isAtLeast(node.version, 18),
    meetsRecommended: isAtLeast(node.version, 22),
    downloadUrl: nodeDownloads[machine.platform] ?? "https://nodejs.org",
  };
  const gitResult = {
    installed: git.available,
    ...(git.version && { version: git.version }),
    meetsRequirement: isAtLeast(git.version, 2),
    downloadUrl: gitDownloads[machine.platform] ?? "https://git-scm.com/downloads",
  };
  // Missing the recommended Node.js is no issue by itself: 20.1.0 passes 18 but not 22, and
  // `hasIssues` then depends on Git alone.
  const result = {
    nodejs,
    git: gitResult,
    platform: machine.platform,
    hasIssues: !nodejs.meetsMinimum || !gitResult.meetsRequirement,
    checkedAt: Date.now(),
  };
  console.info("[环境检测] 检测完成:", result);
  return result;
}

/**
 * Only the part before the first dot counts: "22.1.0" gives 22. A null version becomes 0 and fails
 * each bound used above.
 */
const isAtLeast = (version: string | null, major: number) => Number(version?.split(".")[0] ?? 0) >= major;
