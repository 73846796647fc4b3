// What .NET builds lies in `bin`, where programs also save files of their own.
import { existsSync } from 'node:fs'
import { basename, join } from 'node:path'
import { areSameFiles } from '#shared/platform'

/** Builds write it to `obj`, whose other files are only for them. */
export const NOTES_OF_DOTNET = 'project.assets.json'

const ASSEMBLIES = /\.(?:dll|exe|pdb|so|dylib)$|\.(?:deps|runtimeconfig|staticwebassets\.\w+)\.json$/i

export const isBinOfDotnet = (folder: string): boolean =>
  basename(folder) === 'bin' && existsSync(join(folder, '..', 'obj', NOTES_OF_DOTNET))

/** Answers a test for files of the copy that its next build writes again. */
export function builtByDotnet(copy: string, folders: readonly string[]): (file: string) => Promise<boolean> {
  const bins = folders.filter((folder) => isBinOfDotnet(join(copy, folder)))
  return async (file) => {
    const bin = bins.find((folder) => file.startsWith(`${folder}/`))
    if (!bin) return false
    const isProgram = existsSync(join(copy, `${file}.dll`))
    if (isProgram || ASSEMBLIES.test(file)) return true
    // Settings and the like come from beside `bin`. They lie there in folders such as `Debug/net8.0` and `publish`.
    const names = file.slice(bin.length + 1).split('/')
    for (const at of names.keys()) {
      if (await areSameFiles(join(copy, file), join(copy, bin, '..', ...names.slice(at)))) return true
    }
    return false
  }
}
