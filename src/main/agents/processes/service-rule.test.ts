/*
 * Pins both command rules with tables of shell lines, where the near misses matter most: a
 * server's name as an argument, or an ampersand that detaches nothing.
 */
import { expect, test } from "vitest";
import { detachesItself, looksLikeService } from "./service-rule";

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

// A later `wait` makes the answer false. Quoted text, `&&`, `2>&1`, `&>` and `|&` do not count as
// letting go.
test.each([
  ["./app &", true],
  ["./app > log 2>&1 & sleep 1; curl localhost:3000", true],
  ["(./app &) && echo started", true],
  ["make a & make b & wait", false],
  ["make 2>&1 && make test &> log |& tee all", false],
  ["echo 'salt & pepper'", false],
])("%s lets go: %s", (command, letsGo) => expect(detachesItself(command)).toBe(letsGo));
