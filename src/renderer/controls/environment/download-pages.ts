/** Where the makers of these programs offer them. */
export const downloadPages = {
  node: "https://nodejs.org/zh-cn/download",
  git: "https://git-scm.com/downloads",
  gitForWindows: "https://gitforwindows.org",
  wsl: "https://learn.microsoft.com/zh-cn/windows/wsl/install",
};
