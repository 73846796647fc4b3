// The tunnel engine, sing-box, speaks the kinds of proxy that our own forwarder does not.

import { execFile } from 'node:child_process'
import { existsSync } from 'node:fs'
import { mkdir, rm } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { promisify } from 'node:util'
import { downloadChecked } from '#main/base/http'
import { extractVersion } from '#main/base/platform'
import { moveNew, PRIVATE_FOLDER, platform } from '#shared/platform'
import type { EngineStatus } from '#shared/programs/network'

const VERSION = '1.14.0'
const VERSION_MS = 5000

export interface EngineRelease {
  url: string
  sha256: string
  /** The program's path in the archive. */
  executable: string
}

function release(system: string, archive: string, sha256: string): EngineRelease {
  const name = `sing-box-${VERSION}-${system}`
  const url = `https://github.com/SagerNet/sing-box/releases/download/v${VERSION}/${name}.${archive}`
  return { url, sha256, executable: `${name}/${platform.exeName('sing-box')}` }
}

const RELEASES: Record<string, EngineRelease> = {
  'linux-x64': release('linux-amd64', 'tar.gz', '2375de6999f4f56ab46b4fc5ddf26a6aba1d3e61a0f4e7ddec2f4690457d5f63'),
  'darwin-arm64': release('darwin-arm64', 'tar.gz', 'a150c94012ff768b7261939cd236b9c8554127f45137230295d23a5660225cc9'),
  'darwin-x64': release('darwin-amd64', 'tar.gz', '6cf26fc3501f3117cf781e9405cf5338f60add6da5affae39421af6800ebbcb4'),
  'win32-x64': release('windows-amd64', 'zip', '3ffb56267da14e287be48bd10cf7e6505260125bad940b75101fbb4d5d58e5d6'),
}

export const engineRelease: EngineRelease | undefined = RELEASES[`${process.platform}-${process.arch}`]

const run = promisify(execFile)

/** Windows' own tar reads zip archives; the one that comes with Git does not. */
const tar = () => (platform.isWindows ? join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', 'tar.exe') : 'tar')

async function versionOf(path: string | null): Promise<string | undefined> {
  if (!path || !existsSync(path)) return undefined
  const printed = await run(path, ['version'], { timeout: VERSION_MS, windowsHide: true }).catch(() => undefined)
  return extractVersion(printed?.stdout ?? '')?.match(/^\d.*/)?.[0]
}

/** `folder` holds the downloaded copy. */
export function createTunnelEngine(folder: string, known: EngineRelease | undefined) {
  const downloaded = join(folder, platform.exeName('sing-box'))
  let found: { path: string; version: string } | undefined

  /** The downloaded copy, else the one on the PATH. A missing engine is looked for again each time. */
  async function find() {
    if (found && existsSync(found.path)) return found
    found = undefined
    for (const path of [downloaded, platform.findExecutable('sing-box', process.env)]) {
      const version = await versionOf(path)
      if (!path || !version) continue
      found = { path, version }
      break
    }
    return found
  }

  return {
    find,

    async status(): Promise<EngineStatus> {
      const engine = await find()
      return {
        installable: !!known,
        found: engine && { version: engine.version, downloaded: engine.path === downloaded },
      }
    },

    /** `beforeReplace` runs when the new copy is checked and about to take the old one's place. */
    async install(onPercent: (percent: number) => void, beforeReplace: () => Promise<void>): Promise<void> {
      if (!known) throw new Error('Для этой системы нет проверенной сборки: установите sing-box вручную')
      const work = join(folder, 'download')
      const archive = join(work, 'archive')
      await mkdir(work, { recursive: true, mode: PRIVATE_FOLDER })
      try {
        await downloadChecked(known.url, archive, {
          digest: { algorithm: 'sha256', encoding: 'hex', value: known.sha256 },
          mismatch: 'Скачанный sing-box не совпал с контрольной суммой',
          onProgress: ({ percent }) => onPercent(Math.round(percent)),
        })
        // Windows' tar can't open a path that holds a Russian user's name.
        await run(tar(), ['-xf', basename(archive), known.executable], { cwd: work, windowsHide: true })
        const fresh = join(work, known.executable)
        if (!(await versionOf(fresh))) throw new Error('Скачанный sing-box не запускается на этом компьютере')
        await beforeReplace()
        await moveNew(fresh, downloaded)
        found = undefined
      } finally {
        await rm(work, { recursive: true, force: true })
      }
    },

    remove: () => rm(downloaded, { force: true }),
  }
}

export type TunnelEngine = ReturnType<typeof createTunnelEngine>
