/** Reads the last page of a session that goes on growing: `<root> <session>`. */
import { resolveSessionStorePaths } from "@riziro/storage/root";
import { createMessageStore } from "@riziro/storage/sessions";

const [root = "", session = ""] = process.argv.slice(2);
const samples = 40;

const store = createMessageStore(resolveSessionStorePaths(root));
const times: number[] = [];
// The first look notes where the lines of the log begin, once for the life of the process.
const { messages } = await store.readPage(session);
for (let sample = 0; sample < samples; sample++) {
  store.append(session, messages.slice(-1));
  const startedAt = performance.now();
  await store.readPage(session);
  times.push(performance.now() - startedAt);
}
console.log(JSON.stringify(times));
