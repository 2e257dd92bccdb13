import type { Page } from "playwright-core";
import type { Script } from "../../tools/model-provider";
import type { AgentOptions } from "../frame/agent";
import type { ChatOptions } from "../frame/chat";
import type { HostOptions } from "../frame/host-process";
import type { Riziro } from "../frame/riziro";

/** A screen worth looking at, and how its user gets there from the main window. */
export interface Screen {
  name: string;
  /** Makes the home folder with which it starts, where an empty one does not do. */
  home?(settings: object): string;
  /** Starts as for somebody who has never seen Riziro. */
  isNewcomer?: boolean;
  /** Starts with an open conversation and a provider that has these replies ready. */
  chat?: ChatOptions;
  /** The same with a new agent session. */
  agent?: AgentOptions;
  replies?: readonly Script[];
  /** Starts what stands around it: services, and dialogs of the system. */
  surroundings?(): Promise<Surroundings>;
  show(page: Page, riziro: Riziro): Promise<Page | void>;
}

export interface Surroundings extends Pick<HostOptions, "environment"> {
  end(): Promise<unknown> | void;
}
