/** Refuses what cannot be a password, before a Core is asked and also where there is none. */
export function checkProfilePassword(password: unknown, purpose: "set" | "unlock"): asserts password is string {
  if (typeof password === "string" && (purpose === "set" ? password : password.trim())) return;
  throw new Error(purpose === "set" ? "档案访问密码无效" : "请输入用户档案访问密码");
}
