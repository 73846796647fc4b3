import { isDefaultProfile } from '#main/base/platform'
import { supportsMcpConfigFlag } from '#main/base/processes'
import { installOwnSkill } from '#main/programs/harness'
import type { Launch } from '#main/programs/terminals'
import { harnessOf } from '#shared/programs/harness'
import type { BrowserMcpServer } from '../server.ts'
import { addToProject, claudeServers } from './claude.ts'
import { addToCodex } from './programs.ts'
import { BROWSER_SKILL } from './skill.ts'

async function prepare(
  { options, extras }: Launch,
  { tokens, urlFor }: BrowserMcpServer,
  { browserMcp, claudeCmd }: { browserMcp: boolean; claudeCmd: string },
) {
  const { paneId, workspaceId = '', cwd } = options
  const { token } = await tokens.issue(paneId, workspaceId)
  const url = urlFor(token)
  switch (harnessOf(options)) {
    case 'codex': {
      addToCodex(extras, url)
      // An account's own home replaces the one that has the skill already.
      const { CODEX_HOME } = extras.env
      if (browserMcp && !isDefaultProfile() && CODEX_HOME) installOwnSkill(CODEX_HOME, BROWSER_SKILL)
      return
    }
    case 'opencode':
      extras.browserUrl = url
      return
    case 'claude':
      if (await supportsMcpConfigFlag(extras.claudeCommand ?? claudeCmd)) {
        extras.mcpServers = { ...extras.mcpServers, ...claudeServers(paneId) }
      } else if (cwd) await addToProject(cwd)
  }
}

/** Gives the pane its access to the tool server, and its program the way there. Never fails: the agent comes first. */
export const prepareBrowserMcp = (...launch: Parameters<typeof prepare>): Promise<void> =>
  prepare(...launch).catch((error) => console.error('[mcp-browser] подготовка панели не удалась:', error))
