/** Agents, other windows and other programs change things too: what they did shows when the user comes back. */
export function onReturn(read: () => void): () => void {
  addEventListener('focus', read)
  return () => removeEventListener('focus', read)
}
