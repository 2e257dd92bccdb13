/*
 * Waits for the project's preparation to finish, so its failure rejects the setup too.
 */
import { prepareToTest } from "../../tools/setup/prepare.mjs";

export default async function setup() {
  await prepareToTest();
}
