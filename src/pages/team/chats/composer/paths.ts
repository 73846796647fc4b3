import { tellUser } from '#pages/kit/ui'

/** The paths of dropped or pasted files. A picture that is no file yet, such as a screenshot, is saved first. */
export async function resolveFiles(files: readonly File[]): Promise<string[]> {
  const paths = await Promise.all(files.map((file) => yelto.pathForFile(file) || savePicture(file)))
  const lost = files.filter((_, at) => !paths[at]).map(({ name }) => `«${name}»`)
  if (lost.length > 0) void tellUser(`Не приложено: ${lost.join(', ')}. Сохраните на диск и приложите файл оттуда.`)
  return paths.filter(Boolean)
}

async function savePicture(file: File): Promise<string> {
  if (!file.type.startsWith('image/')) return ''
  try {
    return (await yelto.saveImageBytes(new Uint8Array(await file.arrayBuffer()), file.type)) ?? ''
  } catch {
    // One picture that can't be saved must not keep the others out.
    return ''
  }
}

export type Range = [start: number, end: number]

/** The text with the paths as words of their own in place of the range, and the place after them. */
export function typePaths(text: string, paths: readonly string[], [start, end]: Range): [text: string, caret: number] {
  const before = text.slice(0, start)
  const words = paths.map((path) => (/\s/.test(path) ? `"${path}" ` : `${path} `)).join('')
  const typed = `${before}${/\S$/.test(before) ? ' ' : ''}${words}`
  return [typed + text.slice(end), typed.length]
}
