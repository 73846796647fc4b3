/** Agents, their programs and other windows install and remove too: what they did shows when the user comes back. */
export function onReturn(read: () => void): () => void {
  addEventListener('focus', read)
  return () => removeEventListener('focus', read)
}
