/** Every character of the query in order, anywhere in the path; each jump between two of them costs. */
function scatteredScore(query: string, path: string): number {
  let gaps = 0
  let next = 0
  for (let i = 0; i < query.length; i++) {
    const at = path.indexOf(query[i]!, next)
    if (at < 0) return 0
    if (i > 0 && at > next) gaps++
    next = at + 1
  }
  return 200 - 5 * gaps - path.length / 20
}

/** How well a relative path answers a query, both in lower case; 0 when it does not. The file's name counts most. */
export function fuzzyScore(query: string, path: string): number {
  if (!query) return 1
  const inPath = path.indexOf(query)
  if (inPath < 0) return scatteredScore(query, path)
  const nameStart = path.lastIndexOf('/') + 1
  const nameLength = path.length - nameStart
  const inName = path.indexOf(query, nameStart) - nameStart
  if (inName === 0) return nameLength === query.length ? 1000 : 800 - nameLength
  return inName > 0 ? 600 - inName : 400 - inPath / 10
}
