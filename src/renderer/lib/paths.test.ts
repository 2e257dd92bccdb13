import { expect, test } from "vitest";
import { afterMove } from "./paths";

test.each([
  ["/项目/资料", "/项目/存档", "/项目/资料/一月/表.xlsx", "/项目/存档/一月/表.xlsx"],
  ["/项目/资料", "/项目/存档", "/项目/资料/", "/项目/存档/"],
  ["/项目/资料", "/项目/存档", "/项目/资料库/", "/项目/资料库/"],
  // The name of a folder alone does not tell which system it is on.
  ["C:\\项目\\资料", "C:\\项目\\存档", "C:\\项目\\资料/", "C:\\项目\\存档\\"],
])("when %s becomes %s, %s is %s", (from, to, path, now) => expect(afterMove({ from, to }, path)).toBe(now));
