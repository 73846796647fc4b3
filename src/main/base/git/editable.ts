// Packages that Python takes from where they are written, as "editable" ones: a project often is one itself.
import { readFile } from 'node:fs/promises'
import { basename, delimiter, dirname, isAbsolute, join } from 'node:path'
import { namesIn, pickEnv } from '#shared/platform'

function notesIn(environment: string): string[] {
  const versions = namesIn(join(environment, 'lib')).filter((name) => name.startsWith('python'))
  const folders = ['Lib', ...versions.map((name) => join('lib', name))].flatMap((path) =>
    // Debian has a name of its own for it.
    ['site-packages', 'dist-packages'].map((name) => join(environment, path, name)),
  )
  return folders.flatMap((folder) => namesIn(folder).map((name) => join(folder, name)))
}

/** The folders in which such a note has Python look for packages. A finder of setuptools names each package there. */
async function foldersBy(note: string): Promise<string[]> {
  const isFinder = /__editable__.*_finder\.py$/.test(note)
  if (!isFinder && !note.endsWith('.pth')) return []
  const text = await readFile(note, 'utf8').catch(() => '')
  if (!isFinder) return text.split(/\r?\n/)
  return [...text.matchAll(/: '([^'\n]+)'/g)].map(([, path = '']) => dirname(path.replaceAll('\\\\', '\\')))
}

/** The environments whose programs the folder has. pyenv and asdf only choose among theirs when one is called. */
function environmentsBy(path: string): string[] {
  const around = dirname(path)
  if (basename(path) !== 'shims') return [path, around]
  return ['versions', 'installs/python'].flatMap((name) =>
    namesIn(join(around, name)).map((version) => join(around, name, version)),
  )
}

/** Where the Pythons of these variables look for them. */
export async function editableWith(env: Readonly<Record<string, string | undefined>>): Promise<string[]> {
  const onPath = (pickEnv(env, 'PATH') ?? '').split(delimiter).flatMap(environmentsBy)
  const environments = new Set([pickEnv(env, 'VIRTUAL_ENV') ?? '', pickEnv(env, 'CONDA_PREFIX') ?? '', ...onPath])
  const notes = [...environments].filter((path) => isAbsolute(path)).flatMap(notesIn)
  const found = await Promise.all([...new Set(notes)].map(foldersBy))
  return [...new Set(found.flat())].filter((path) => isAbsolute(path))
}
