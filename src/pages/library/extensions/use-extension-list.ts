import { useLoad, useRunner } from '#pages/kit/ui'
import type { ExtensionAction, ExtensionOverview } from '#shared/library/items'

const EMPTY: ExtensionOverview = { extensions: [], providers: [], networks: [], selections: [] }

/** They take power away, so they never wait for what an extension does. */
const REVOKES: readonly ExtensionAction[] = ['disable', 'revokeRoots']

/** An extension tells of its providers only as it starts. */
const load = async (): Promise<ExtensionOverview> => ({
  ...EMPTY,
  ...(await yelto.extensionsControl('list', { providers: true })),
})
const watch = (changed: () => void) => yelto.onExtensionsChanged(changed)

/** The installed extensions and what the user does with them, one action at a time. */
export function useExtensionList() {
  const { value, error, reload } = useLoad(load, { watch })
  const { busy, message, run, runAtOnce } = useRunner()

  /** The list shows what came of it, also after a failure. */
  const act = (action: ExtensionAction, input?: Record<string, unknown>) =>
    (busy && REVOKES.includes(action) ? runAtOnce : run)(async () => {
      try {
        await yelto.extensionsControl(action, input)
      } finally {
        await reload()
      }
    })

  return {
    list: value,
    busy,
    // A reload that fails later leaves the last list, which is still of use.
    error: message || (value ? '' : error),
    act,
    refresh: () => act('list'),
  }
}
