/** With a single worker, files share one document: what a file has replaced must not meet the next one. */
import { vi } from "vitest";

vi.resetModules();
