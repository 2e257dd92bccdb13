import { expect, test } from "vitest";
import { holdsKey, isSecretFile, withoutKeys } from ".";

test.each([
  ".env",
  "app/.env.staging",
  ".envrc",
  "C:\\work\\secrets.json",
  "credentials",
  "credentials.prod.yaml",
  "id_ecdsa",
  "id_ed25519_work",
  "服务器.pem",
  "release.JKS",
])("%s holds secrets", (name) => expect(isSecretFile(name)).toBe(true));

test.each([
  ".env.example",
  ".env.local.sample",
  "id_rsa.pub",
  "credentials.ts",
  "secrets.md",
  "environment.json",
  "keyboard.txt",
])("%s holds none", (name) => expect(isSecretFile(name)).toBe(false));

// Put together here, so that nobody who looks through this repository takes them for lost ones.
const drawn = "q7Zt2Kd9wLm4Xc8Rb1Vn5Hs3Jf6PgTy0Ua2Ee9";
test.each([
  `./.env:3:OPENAI_API_KEY=sk-${drawn}`,
  `+DB_PASSWORD=hunter22`,
  `accessKeyId: LTAI${drawn.slice(0, 20)}`,
  `{"apiKey": "${drawn}"}`,
  `ARK_API_KEY=7c9e6679-7425-40de-944b-e07fc1f90ae7`,
  `postgres://app:${drawn.slice(0, 9)}@db/orders`,
  `Authorization: Bearer ${drawn}`,
  `-----BEGIN PRIVATE KEY-----\n${drawn}${drawn}\n`,
])("a key: %s", (text) => expect(holdsKey(text)).toBe(true));

test.each([
  "OPENAI_API_KEY=sk-xxxxxxxxxxxxxxxxxxxxxxxx",
  "API_KEY=your_api_key_here",
  "API_KEY=$SECRET",
  "export TOKEN=${{ secrets.NPM_TOKEN }}",
  "GOOGLE_CREDENTIALS=/srv/account.json",
  `"integrity": "sha512-${drawn}${drawn}=="`,
  "commit 5f0c1d2e9b8a7c6d5e4f3a2b1c0d9e8f7a6b5c4d",
  "id: 7c9e6679-7425-40de-944b-e07fc1f90ae7",
  "const token = await readToken2(cookie_1.value);",
  "apiKey: process.env.OPENAI_API_KEY",
  "http://user:password@localhost:8080",
  "-----BEGIN PRIVATE KEY-----",
])("no key: %s", (text) => expect(holdsKey(text)).toBe(false));

test("a hidden text keeps the rest", () => {
  expect(withoutKeys(`key sk-${drawn} of http://me:hunter22@proxy`, "…")).toBe("key … of http://me:…@proxy");
});
