/*
 * Photographs the scratch pad empty, in editing and in reading mode. The note gathers many kinds
 * of Markdown, from nested tasks to footnotes, so that one picture shows how they all look.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import type { Screen } from "./screen";

/**
 * An image within the note itself, so that nothing has to be loaded from elsewhere.
 */
const picture =
  "data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAGQAAAAyCAIAAAAlV+npAAAAU0lEQVR42u3QMQEAAAgDoK1/Z8PYQiPEyU1nkgAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAHhtAQ8AAAFnjWPYAAAAAElFTkSuQmCC";

const note = `# 周五发布前的检查

今天和小王过了一遍发布清单，**剩下三件事**必须在中午前完成，其余的放到下周一。路径是 \`~/项目/发布/清单.md\`，说明见[文档](https://example.com)。

- [x] 更新版本号和更新日志
- [ ] 在 Windows 上重新跑一遍安装
  - [ ] 中文用户名的电脑
- [ ] 通知测试组

1. 先合并分支
2. 再打标签
   - 标签名以 v 开头

| 负责人 | 事项 | 截止 |
| --- | --- | ---: |
| 小王 | 安装包签名，以及在两台旧电脑上验证升级过程不会丢失用户的设置 | 11:30 |
| 我 | 发布说明 | 12:00 |

> 不要在下午五点以后发布。

\`\`\`ts
// 版本号只在这里改
export const version = "1.4.0";
export function isNewer(other: string): boolean {
  return other > version;
}
\`\`\`

\`\`\`mermaid
flowchart LR
  合并 --> 构建 --> 签名 --> 发布
\`\`\`

![截图](${picture} "安装完成的样子")

公式 $E = mc^2$ 和脚注[^1]。

[^1]: 见会议记录。
`;

export const scratchPadScreens: Screen[] = [
  { name: "scratch-pad-empty", show: (page) => page.getByRole("tab", { name: "草稿纸" }).click() },
  ...[false, true].map((isReading): Screen => ({
    name: isReading ? "scratch-pad-reading" : "scratch-pad",
    // The note is written straight to disk behind the running app, and the reload makes it read
    // the file. Writing comes first, or the old content would be shown.
    async show(page, { root }) {
      writeFileSync(path.join(root, "scratch-pad.md"), note);
      await page.reload();
      await page.getByRole("tab", { name: "草稿纸" }).click();
      await page.getByRole("textbox", { name: "草稿纸" }).waitFor();
      if (isReading) await page.getByRole("button", { name: "阅读" }).click();
      // A fixed pause gives the diagram, formula and image time to appear.
      await page.waitForTimeout(1_500);
    },
  })),
];
