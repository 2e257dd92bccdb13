import { prepareToTest } from "../../tools/setup/prepare.mjs";
import { provideDisplay } from "./display";

export default async function setup() {
  await prepareToTest();
  await provideDisplay();
}
