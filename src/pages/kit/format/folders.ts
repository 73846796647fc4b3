const normal = (path: string): string => path.replaceAll('\\', '/').replace(/\/+$/, '')

/** The last part of a path. */
export function baseName(path: string): string {
  const folder = normal(path)
  return folder.slice(folder.lastIndexOf('/') + 1) || folder || path
}

/** A pane's folder in few words: within the project from there on, elsewhere its last two parts. */
export function relativeFolder(cwd: string | undefined, root: string): string {
  if (!cwd) return baseName(root)
  const folder = normal(cwd)
  const project = normal(root)
  if (folder.toLowerCase() === project.toLowerCase()) return baseName(project)
  if (root && folder.toLowerCase().startsWith(`${project.toLowerCase()}/`)) return folder.slice(project.length + 1)
  return folder.split('/').filter(Boolean).slice(-2).join('/') || folder
}
