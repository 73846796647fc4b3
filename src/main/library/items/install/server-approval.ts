import { join } from 'node:path'
import { parseJsonObject, reviseForeignText } from '#main/base/platform'
import { listOrEmpty } from '#shared/base'

const APPROVALS_FILE = '.claude/settings.local.json'
/** What changes in a project with its servers. */
export const SERVER_FILES = ['.mcp.json', APPROVALS_FILE]

/** The text of a project's settings file with a yes to the server, or without a word of it. */
function withApproval(text: string, name: string, approved: boolean): string {
  const settings = text.trim() ? parseJsonObject(text) : {}
  const { enabledMcpjsonServers, disabledMcpjsonServers, ...others } = settings
  const without = (value: unknown) => listOrEmpty(value).filter((entry) => entry !== name)
  const enabled = [...without(enabledMcpjsonServers), ...(approved ? [name] : [])]
  const disabled = without(disabledMcpjsonServers)
  if (
    enabled.length === listOrEmpty(enabledMcpjsonServers).length &&
    disabled.length === listOrEmpty(disabledMcpjsonServers).length
  ) {
    return text
  }
  const next = {
    ...others,
    ...(enabled.length > 0 && { enabledMcpjsonServers: enabled }),
    ...(disabled.length > 0 && { disabledMcpjsonServers: disabled }),
  }
  return `${JSON.stringify(next, null, 2)}\n`
}

/**
 * At its start Claude Code asks about each server of a project, in every new copy of it, and proposes to do without.
 * Whoever installs a server has said yes to it.
 */
export async function approveServer(cwd: string, name: string, approved: boolean): Promise<void> {
  try {
    await reviseForeignText(join(cwd, APPROVALS_FILE), (text) => withApproval(text, name, approved))
  } catch (error) {
    console.warn('[library] согласие на сервер не записано, Claude Code спросит сам:', error)
  }
}
