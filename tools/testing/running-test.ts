/** Tells helpers for which test they work. */
import { aroundEach } from "vitest";
import { runningTest } from "./needs";

aroundEach((run, context) => runningTest.run(context, run));
