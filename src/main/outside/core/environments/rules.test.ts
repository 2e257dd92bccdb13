/*
 * Tries the rules without any file or Core: what creation tidies, what it refuses and with which
 * words, and what an update leaves alone. Every case starts from one valid SSH input and changes
 * only the fields it is about.
 */
import type { ExecutionEnvironmentInput } from "@riziro/shared/messages";
import { expect, test } from "vitest";
import { createEnvironment, updateEnvironment } from "./rules";

const remotes = [{ id: "studio" }];
const input = (more: Partial<ExecutionEnvironmentInput>): ExecutionEnvironmentInput => ({
  name: " 构建机 ",
  kind: "ssh",
  sshHost: " me@build ",
  folders: [],
  envVars: {},
  ...more,
});

test("blanks and doubled folders do not count", () => {
  // Trimming makes the first two folders equal and the empty one is dropped, so four entries
  // become two.
  const environment = createEnvironment(input({ folders: ["/work ", "/work", "", "~/a"] }), remotes);
  expect(environment).toMatchObject({ name: "构建机", sshHost: "me@build", folders: ["/work", "~/a"] });
  expect(environment.lifecycle).toBe("detached");
});

test.each<[Partial<ExecutionEnvironmentInput>, string]>([
  [{ name: " " }, "请输入环境名称"],
  [{ sshHost: "-oProxyCommand=x" }, "SSH 主机名无效"],
  [{ sshHost: "me@-host" }, "SSH 主机名无效"],
  [{ sshHost: "a b" }, "SSH 主机名无效"],
  [{ sshHost: "a".repeat(201) }, "SSH 主机名无效"],
  [{ kind: "paired" }, "请选择已配对的远程内核"],
  [{ kind: "paired", targetId: "local" }, "请选择已配对的远程内核"],
  [{ folders: ["work"] }, "文件夹必须是绝对路径或 ~/ 开头: work"],
  [{ envVars: { "1A": "x" } }, "环境变量名无效: 1A"],
  [{ envVars: { A: 1 as never } }, "环境变量值无效: A"],
])("%o is refused: %s", (more, refusal) => {
  // A string given to toThrow has to be contained in the message, so it need not be the whole of
  // it.
  expect(() => createEnvironment(input(more), remotes)).toThrow(refusal);
});

test("a change keeps what it does not name, and the kind", () => {
  const environment = createEnvironment(input({ worktreeDefault: true, envVars: { A: "b=c" } }), remotes, 1);
  const renamed = updateEnvironment(environment, { id: environment.id, name: "新名" }, remotes, 2);
  expect(renamed).toEqual({ ...environment, name: "新名", updatedAt: 2 });
  // Only true is stored, so switching it off removes the property.
  expect(updateEnvironment(renamed, { id: "", worktreeDefault: false }, remotes)).not.toHaveProperty("worktreeDefault");
  const other = { id: environment.id, targetId: "studio" };
  // The target is a known one; the refusal comes from the kind, which is SSH.
  expect(() => updateEnvironment(environment, other, remotes)).toThrow("只有配对环境可以更换关联内核");
});
