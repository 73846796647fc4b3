/** While `objects` is true the window does not close at once: the application asks the user first. */
export function holdWindow(objects: () => boolean): () => void {
  const object = (event: Event) => {
    if (objects()) event.preventDefault()
  }
  const letGo = () => removeEventListener('beforeunload', object)
  addEventListener('beforeunload', object)
  // The application sends it ahead when it closes the window itself.
  addEventListener('pagehide', letGo)
  return () => {
    letGo()
    removeEventListener('pagehide', letGo)
  }
}
