import { expect, test } from "vitest";
import { onItsDrive } from "./drive-path";

test("a folder on a server keeps the drive by which the person knows it", () => {
  const drives: Record<string, string> = { "Z:\\": "\\\\nas\\公司\\组 一", "Y:\\": "\\\\nas\\别的\\" };
  const real = (path: string, told: string) => onItsDrive(path, told, (drive) => drives[drive]!);
  expect(real("Z:\\项目\\A~1.TXT", "\\\\nas\\公司\\组 一\\项目\\a.txt")).toBe("Z:\\项目\\a.txt");
  expect(real("Z:\\", "\\\\nas\\公司\\组 一")).toBe("Z:\\");
  expect(real("Y:\\a", "\\\\nas\\别的\\a")).toBe("Y:\\a");
  // A link leads out of the drive, or the server was named by the person, or it is this computer's own disk.
  const others = ["\\\\nas\\公司\\组 一二\\a", "\\\\other\\x", "C:\\a"];
  expect(others.map((told) => real("Z:\\a", told))).toEqual(others);
  expect(real("\\\\nas\\公司\\a", "\\\\nas\\公司\\a")).toBe("\\\\nas\\公司\\a");
  drives["Z:\\"] = "\\\\new\\x";
  expect(real("Z:\\a", "\\\\new\\x\\a")).toBe("Z:\\a");
});
