import type { OwnAgentService } from '#main/assistant/own-agent'
import { configuration, type Settings } from '#main/base/platform'
import type { Subsystem } from '#main/base/subsystem'
import type { Browser } from '#main/browser/panes'
import type { Continuation } from '#main/programs/continuation'
import type { Conversations } from '#main/programs/conversations'
import type { Harness } from '#main/programs/harness'
import type { LimitFallback } from '#main/programs/limit-fallback'
import type { Sleep } from '#main/programs/sleep'
import type { Terminals } from '#main/programs/terminals'
import type { Copies } from '#main/project/copies'
import type { ChatService } from '#main/team/chat-service'
import type { ProfileData } from '#main/window/profile-data'
import type { Shell } from '#main/window/shell'
import type { AgentPane } from './agent-registry.ts'
import { ControlService } from './control-service.ts'
import { createPrepareUpdate } from './prepare-update.ts'

const PROMPT_MAX = 100_000

export interface ControlSubsystemDeps {
  settings: Settings
  shell: Pick<Shell, 'inPage' | 'ui'>
  stored: { state: Pick<ProfileData['state'], 'flush'> }
  terminals: Terminals
  conversations: Pick<Conversations, 'flushLinks'>
  harness: Pick<Harness, 'prompts' | 'hooks'>
  continuation: Pick<Continuation, 'freeze'>
  limitFallback: Pick<LimitFallback, 'changePane'>
  threads: Pick<ChatService, 'freeze'>
  sleep: Pick<Sleep, 'wakeAndWait'>
  copies: Pick<Copies, 'parallelHandle'>
  browser: Pick<Browser, 'agents' | 'ensureBrowserPane'>
  ownAgent: Pick<OwnAgentService, 'submit'>
}

/** The ways in to the agents: the HTTP service for hooks, tools and other agents, and the prompts that pages submit. */
export function createControl(deps: ControlSubsystemDeps) {
  const { settings, shell, stored, terminals, harness, continuation, sleep, browser } = deps
  const { prompts, hooks } = harness
  const service = new ControlService()
  terminals.on('released', (paneId) => service.unregisterPane(paneId))

  async function startServer() {
    try {
      await service.startControlServer({
        inPage: shell.inPage,
        prompts,
        sendText: terminals.sendText,
        getBuffer: terminals.getBuffer,
        wakePane: sleep.wakeAndWait,
        restartPane: async (paneId) =>
          terminals.has(paneId) && deps.limitFallback.changePane('respawnPane', { paneId }),
        onAgentHook: (body) => hooks.claude(body),
        onCodexComplete: (body) => hooks.codex(body),
        onOpencodeHook: (body) => hooks.opencode(body),
        yelt: deps.ownAgent,
        browser: {
          ensure: browser.ensureBrowserPane,
          driver: async (paneId) => (await browser.agents()).driverFor(paneId),
          takeOver: async (paneId) => (await browser.agents()).takeOver(paneId),
        },
        parallel: deps.copies.parallelHandle,
        reloadRenderers: () => shell.ui().pages.reloadAll(),
        hotfixActive: () => shell.ui().hotfix.folder() !== undefined,
        prepareUpdate: createPrepareUpdate({
          turns: continuation,
          chats: deps.threads,
          saveMirrors: () => terminals.files.savePanes(terminals.mirror.all()),
          flushState: () => Promise.allSettled([stored.state.flush(), deps.conversations.flushLinks()]),
        }),
        version: configuration.version,
        controlPort: settings.current().controlPort,
      })
    } catch (error) {
      console.error('control-сервер не запустился:', error)
    }
  }

  function stopServer() {
    service.cleanupControlFile()
    service.stop()
  }

  return {
    requests: {
      async 'pane:submit'(paneId, text) {
        if (!paneId || !text.trim() || text.length > PROMPT_MAX) return false
        await sleep.wakeAndWait(paneId)
        return prompts.submitPrompt(paneId, text, terminals.sendText)
      },
    },
    start: [{ name: 'control', needs: ['window'], run: startServer }],
    quit: { finals: [{ name: 'controlFile', run: stopServer }] },
    /** Notes a pane that the application's own agent has started. */
    registerAgentPane: (pane: AgentPane) => service.registerAgentPane(pane),
    /** What the registered agents do, in one line. */
    describeAgents: () => service.describeAgents(),
  } satisfies Subsystem & Record<string, unknown>
}
