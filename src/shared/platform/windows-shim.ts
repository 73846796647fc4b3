import { win32 } from 'node:path'
import { linesOf } from './environment.ts'
import type { PlatformDeps, ShimTarget } from './types.ts'

/** Launchers of package managers are a few hundred characters; anything longer does more than launch. */
const MAX_SHIM_LENGTH = 4096

const PLAIN = /^"%dp0%\\([^"%]+\.exe)"\s+%\*$/i
const CODEX = /"%dp0%\\node_modules\\@openai\\codex\\bin\\codex\.js"\s+%\*/i

/**
 * Volta's launcher gives its arguments to the command interpreter once more, which then acts on signs within our quotes. It
 * keeps each package in a folder of its own, with the launcher that npm has written.
 */
const CODEX_OF_VOLTA = String.raw`..\tools\image\packages\@openai\codex\codex.cmd`

function behindVolta(bin: string, existsSync: (path: string) => boolean): string {
  const launcher = win32.join(win32.dirname(bin), CODEX_OF_VOLTA)
  return win32.parse(bin).name.toLowerCase() === 'codex' && existsSync(launcher) ? launcher : bin
}

/** The real program behind a `.cmd` launcher: started directly, it needs no quoting for the command interpreter. */
export function resolveShim(
  found: string,
  { readTextSync, existsSync }: Pick<PlatformDeps, 'readTextSync' | 'existsSync'>,
  arch: string = process.arch,
): ShimTarget | null {
  const bin = behindVolta(found, existsSync)
  if (!/\.cmd$/i.test(bin)) return null
  const text = readTextSync(bin)
  if (!text || text.length > MAX_SHIM_LENGTH) return null
  const folder = win32.dirname(bin)
  const lines = linesOf(text)
  const plain = lines.map((line) => line.match(PLAIN)?.[1]).find(Boolean)
  if (plain) {
    const target = win32.join(folder, plain)
    return existsSync(target) ? { bin: target } : null
  }
  return lines.some((line) => CODEX.test(line)) ? codexTarget(folder, arch, existsSync) : null
}

function codexTarget(folder: string, arch: string, existsSync: (path: string) => boolean): ShimTarget | null {
  const [name, triple] =
    arch === 'arm64'
      ? ['@openai/codex-win32-arm64', 'aarch64-pc-windows-msvc']
      : ['@openai/codex-win32-x64', 'x86_64-pc-windows-msvc']
  const root = win32.join(folder, 'node_modules', '@openai', 'codex')
  const places = [win32.join(root, 'node_modules', name), win32.join(folder, 'node_modules', name), root]
  const bin = places.map((place) => win32.join(place, 'vendor', triple, 'bin', 'codex.exe')).find(existsSync)
  return bin ? { bin, env: { CODEX_MANAGED_PACKAGE_ROOT: root, CODEX_MANAGED_BY_NPM: '1' } } : null
}
