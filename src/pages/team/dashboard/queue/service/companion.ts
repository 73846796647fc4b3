import { useEffect, useState } from 'react'
import { knows } from '#pages/kit/system'
import { useExtensions } from '#pages/model/extensions'

const COMPANION = 'orvy.tellum-panes'

/** A path beside the extension's own folder, where the service that it belongs to has its files. */
function besideCompanion(folder: string, ...names: string[]): string {
  const separator = folder.includes('\\') ? '\\' : '/'
  const own = folder.replace(/[\\/]+$/, '')
  const parent = own.slice(0, Math.max(own.lastIndexOf('/'), own.lastIndexOf('\\'), 0))
  return [parent, ...names].join(separator)
}

export const startScript = (folder: string): string =>
  besideCompanion(folder, folder.includes('\\') ? 'start.cmd' : 'start.sh')

export const tokenFile = (folder: string): string => besideCompanion(folder, 'state', 'yelto-token.txt')

/** The folder of the switched-on companion extension; a packaged one has none. */
export const useCompanion = (): string | undefined =>
  useExtensions().find(({ manifest, enabled }) => manifest.id === COMPANION && enabled)?.development

/** What the service knows us by: undefined until it is read, empty when there is none. */
export function useTellumToken(folder: string | undefined): string | undefined {
  const [read, setRead] = useState<{ folder: string; token: string }>()
  useEffect(() => {
    if (!folder || !knows('fsRead')) return
    let gone = false
    yelto
      .fsRead(tokenFile(folder))
      .then((file) => (file.ok && file.text?.trim()) || '')
      .catch(() => '')
      .then((token) => gone || setRead({ folder, token }))
    return () => {
      gone = true
    }
  }, [folder])
  return read?.folder === folder ? read?.token : undefined
}
