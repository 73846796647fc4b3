import { profileEnv } from '#main/platform'

/** The homes in which agent programs in panes keep their sessions: the profile's, or those that the user has exported. */
export function agentHomes(): Record<string, string> {
  const { CLAUDE_CONFIG_DIR, CODEX_HOME } = process.env
  return { ...(CLAUDE_CONFIG_DIR && { CLAUDE_CONFIG_DIR }), ...(CODEX_HOME && { CODEX_HOME }), ...profileEnv() }
}
