import { useCallback, useRef, useState } from 'react'
import { knows } from '#pages/kit/system'
import { useLoad } from '#pages/kit/ui'
import { messageOf } from '#shared/base'
import type { CatalogItem, ItemAttachment, SkillAgent } from '#shared/library/items'
import { useProjectRoots } from '../catalog/projects.ts'

/** Names one switch among those of the panel. */
export const switchKey = ({ scope, workspaceId = '' }: ItemAttachment, agent: SkillAgent): string =>
  `${scope}:${workspaceId}:${agent}`

/** Where the item is attached, and for which agent programs. */
export function useAttachments({ id: itemId }: CatalogItem, installed: boolean) {
  const roots = useProjectRoots()
  const { value, error, loading, reload } = useLoad(
    useCallback(
      async () => (installed ? ((await yelto.libraryAttachments(itemId, roots)) ?? []) : []),
      [installed, itemId, roots],
    ),
  )
  const [pending, setPending] = useState('')
  const [switchError, setSwitchError] = useState('')
  const running = useRef(false)

  async function change({ scope, workspaceId }: ItemAttachment, agent: SkillAgent, enabled: boolean) {
    const cwd = scope === 'project' ? roots.find(({ id }) => id === workspaceId)?.root : undefined
    const reply = await yelto.librarySetSkillVisibility({ itemId, scope, workspaceId, cwd, agent, enabled })
    if (!reply.ok) setSwitchError(reply.error || 'Не удалось изменить доступ к скиллу.')
  }

  async function setVisible(attachment: ItemAttachment, agent: SkillAgent, enabled: boolean) {
    if (!knows('librarySetSkillVisibility')) {
      setSwitchError('Переключатели появятся после обновления YeltoCode.')
      return
    }
    if (running.current) return
    running.current = true
    setPending(switchKey(attachment, agent))
    setSwitchError('')
    await change(attachment, agent, enabled).catch((failure) => setSwitchError(messageOf(failure)))
    // The switches show what the configurations say, whatever came of it.
    await reload()
    running.current = false
    setPending('')
  }

  return {
    attached: error ? [] : (value ?? []),
    /** Until then a removal would not know from where. */
    isKnown: !loading,
    reload,
    pending,
    switchError,
    setVisible,
  }
}
