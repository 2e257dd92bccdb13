/*
 * Hands "claude" to testTurnsOn, which brings the tests themselves.
 */
import { testTurnsOn } from "./test-turns";

testTurnsOn("claude");
