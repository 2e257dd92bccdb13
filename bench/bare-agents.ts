/** The agent libraries called directly, with nothing of ours around them. Each resolves at the turn's last word. */
import path from "node:path";
import { query } from "@anthropic-ai/claude-agent-sdk/core";
import { InMemoryCredentialStore } from "@earendil-works/pi-ai";
import * as pi from "@earendil-works/pi-coding-agent";
import { CHAT_KEY } from "../e2e/frame/chat";

/**
 * One turn of either library. The home is the HOME of claude's program, while pi keeps its agent
 * folder inside it.
 */
interface BareTurn {
  url: string;
  cwd: string;
  home: string;
  prompt: string;
}

const MODEL = "riziro-small";

async function askClaude({ url, cwd, home, prompt }: BareTurn): Promise<void> {
  // The variables are listed one by one and not spread from this process, so settings of the
  // machine's own user do not slip into the turn.
  const env = {
    PATH: process.env["PATH"],
    HOME: home,
    ANTHROPIC_BASE_URL: url,
    ANTHROPIC_API_KEY: CHAT_KEY,
    CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: "1",
  };
  // Reading is the one tool offered, which is all the scripted turns call, and no settings files
  // are taken as sources.
  const turn = query({ prompt, options: { cwd, env, model: MODEL, tools: ["Read"], settingSources: [] } });
  // Not `for await`: leaving that loop waits for the program's end.
  let next = await turn.next();
  // Stops at the result message, or when the messages end without one.
  while (!next.done && next.value.type !== "result") next = await turn.next();
  turn.close();
}

/**
 * Builds a session whose credentials, settings and history live in memory. The provider has to be
 * registered and given its key before the model can be looked up and the session created.
 */
async function askPi({ url, cwd, home, prompt }: BareTurn): Promise<void> {
  const credentials = new InMemoryCredentialStore();
  const modelRuntime = await pi.ModelRuntime.create({
    credentials,
    modelsPath: null,
    allowModelNetwork: false,
    refreshOnCreate: false,
  });
  const cost = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 };
  // The same message format as claude's lets one scripted provider serve both libraries. The costs
  // are zero, as nothing is paid for.
  modelRuntime.registerProvider("bare", {
    api: "anthropic-messages",
    baseUrl: url,
    models: [
      { id: MODEL, name: MODEL, reasoning: false, input: ["text"], cost, contextWindow: 200_000, maxTokens: 8_000 },
    ],
  });
  await modelRuntime.setRuntimeApiKey("bare", CHAT_KEY);
  const agentDir = path.join(home, "bare-pi");
  const settingsManager = pi.SettingsManager.inMemory({ cacheWarming: "off" });
  const { session } = await pi.createAgentSession({
    cwd,
    agentDir,
    modelRuntime,
    model: modelRuntime.getModel("bare", MODEL)!,
    sessionManager: pi.SessionManager.inMemory(cwd),
    settingsManager,
    // Never told to load, so it looks for nothing on disk.
    resourceLoader: new pi.DefaultResourceLoader({ cwd, agentDir, settingsManager }),
    tools: ["read"],
  });
  await session.prompt(prompt);
  // Reached when the prompt has run to its end. Each measured run makes a session of its own, so
  // each is let go here.
  session.dispose();
}

/**
 * The keys are the names of the runtimes, so a bench can pick the function with the runtime it is
 * measuring.
 */
export const askLibrary = { claude: askClaude, pi: askPi };
