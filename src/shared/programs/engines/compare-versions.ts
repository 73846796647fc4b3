/** Each part counts by its leading digits, so a preview is as good as its release. */
export function compareVersions(a: string, b: string): number {
  const partsOf = (version: string) => version.split('.').map((part) => Number.parseInt(part, 10) || 0)
  const [left, right] = [partsOf(a), partsOf(b)]
  const longer = left.length > right.length ? left : right
  return longer.map((_, at) => (left[at] ?? 0) - (right[at] ?? 0)).find(Boolean) ?? 0
}
