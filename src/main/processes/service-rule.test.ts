/*
 * Pins looksLikeService to a table of whole command lines, where arguments decide as much as the
 * program: `docker compose up` is a service, `docker compose up -d` is not.
 */
import { expect, test } from "vitest";
import { looksLikeService } from "./service-rule";

test.each([
  ["cd web && PORT=3000 npm run dev -- --host", true],
  ["nohup python3 -m http.server 8000 > log 2>&1 &", true],
  ["npx vite --port 5173", true],
  ["tsc --watch", true],
  ["node src/server.js", true],
  ["docker compose up", true],
  ["docker compose up -d", false],
  ["npx vite build", false],
  ["npm run build && npm test", false],
  ["cat server.js | grep serve", false],
  ["git commit -m 'npm start'", false],
])("%s: %s", (command, isService) => expect(looksLikeService(command)).toBe(isService));
