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

/** Loads the page anew. What holds the window lets go first: else the application would take the reload for its end. */
export function reloadPage(): void {
  dispatchEvent(new Event('pagehide'))
  location.reload()
}
