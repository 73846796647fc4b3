/** Makes the value at its first use: for what needs the desktop, which starts after the subsystems are made. */
export function lazy<T extends object>(make: () => T): () => T {
  let value: T | undefined
  return () => {
    value ??= make()
    return value
  }
}
