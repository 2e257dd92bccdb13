import { spawnSync } from "node:child_process";
import { existsSync } from "node:fs";
// By its path, because packages have no names before the dependencies are installed.
// eslint-disable-next-line riziro/import-direction
import { findBrowser } from "../../packages/desktop/src/chromium/browser/find-browser.mjs";
import { run, SetupError } from "./run.mjs";

const isLinux = process.platform === "linux";
/** As root on Debian and its relatives we install what is missing; elsewhere a sentence says what to install. */
const canInstall = isLinux && process.getuid() === 0 && existsSync("/usr/bin/apt-get");

const succeeds = (command, ...args) => spawnSync(command, args, { stdio: "ignore" }).status === 0;

const browser = {
  isMissing: () => "problem" in findBrowser(),
  // The second one holds the Chinese texts of its menus and file dialogs.
  packageNames: ["chromium", "chromium-l10n"],
  advice: "没有找到浏览器。请先安装 Chromium、Chrome 或 Edge，再重新运行。",
  isNeeded: true,
};

const hasNoFontFor = (language) => isLinux && !spawnSync("fc-list", [`:lang=${language}`, "family"]).stdout?.length;

const chineseFont = {
  isMissing: () => hasNoFontFor("zh"),
  packageNames: ["fonts-noto-cjk"],
  advice: "没有找到中文字体，界面文字可能显示为方块。请安装 Noto Sans CJK 或其他中文字体。",
};

/** Models like to write them, and people choose one as their picture. */
const emojiFont = {
  isMissing: () => hasNoFontFor("und-zsye"),
  packageNames: ["fonts-noto-color-emoji"],
  advice: "没有找到表情符号字体，表情可能显示为方块。请安装 Noto Color Emoji。",
};

/** Tests open real windows also where no screen is. */
const lacksForWindows = (program) => () =>
  isLinux && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY && !succeeds("sh", "-c", `command -v ${program}`);
const withoutWindows = (program) => `没有显示器，也没有 ${program}：测试将在无窗口模式下运行。`;

const virtualScreen = {
  isMissing: lacksForWindows("Xvfb"),
  packageNames: ["xvfb"],
  advice: withoutWindows("Xvfb"),
};

const windowManager = {
  isMissing: lacksForWindows("openbox"),
  packageNames: ["openbox"],
  advice: withoutWindows("openbox"),
};

/** Other programs that a person uses beside Riziro, and by which tests see what it did. */
const otherPrograms = Object.entries({
  curl: { packageName: "curl", use: "界面上给其他程序的示例命令" },
  ps: { packageName: "procps", use: "进程的结束" },
  xclip: { packageName: "xclip", use: "剪贴板" },
  unzip: { packageName: "unzip", use: "其他程序能否打开备份" },
  "xdg-mime": { packageName: "xdg-utils", use: "双击打开文件" },
  gio: { packageName: "libglib2.0-bin", use: "双击打开文件" },
}).map(([program, { packageName, use }]) => ({
  isMissing: () => isLinux && !succeeds("sh", "-c", `command -v ${program}`),
  packageNames: [packageName],
  advice: `没有找到 ${program}：${use}无法测试。`,
}));

function step(packages) {
  const missing = () => packages.filter(({ isMissing }) => isMissing());
  return {
    isDone: () => missing().length === 0,
    run: async () => {
      const wanted = missing();
      if (canInstall) return install(wanted.flatMap(({ packageNames }) => packageNames));
      for (const { advice, isNeeded } of wanted) {
        if (isNeeded) throw new SetupError(advice);
        console.warn(advice);
      }
    },
  };
}

async function install(names) {
  console.log(`正在安装 ${names.join("、")}……`);
  const environment = { DEBIAN_FRONTEND: "noninteractive" };
  const failure = `安装 ${names.join("、")} 失败。请检查网络，或手动运行：apt-get install ${names.join(" ")}`;
  const patience = ["-o", "DPkg::Lock::Timeout=300"];
  await run("apt-get", [...patience, "update"], { environment, failure });
  await run("apt-get", [...patience, "install", "-y", "--no-install-recommends", ...names], { environment, failure });
}

export const systemPackages = step([browser, chineseFont, emojiFont]);
export const systemPackagesForTests = step([
  browser,
  chineseFont,
  emojiFont,
  virtualScreen,
  windowManager,
  ...otherPrograms,
]);
