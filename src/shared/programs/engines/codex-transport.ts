/** The first version of Codex that has an app server. */
const CODEX_APPSERVER_MIN = '0.100.0'

/** Each part counts by its leading digits, so a preview is as good as its release. */
function compareVersions(a: string, b: string): number {
  const partsOf = (version: string) => version.split('.').map((part) => Number.parseInt(part, 10) || 0)
  const [left, right] = [partsOf(a), partsOf(b)]
  const longer = left.length > right.length ? left : right
  return longer.map((_, at) => (left[at] ?? 0) - (right[at] ?? 0)).find(Boolean) ?? 0
}

/** A program that tells no version counts as new. */
export const codexTransport = (version: string | undefined): 'codex-appserver' | 'codex-exec' =>
  version && /^\d/.test(version) && compareVersions(version, CODEX_APPSERVER_MIN) < 0 ? 'codex-exec' : 'codex-appserver'
