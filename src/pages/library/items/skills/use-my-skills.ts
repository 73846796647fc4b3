import { useCallback, useRef, useState } from 'react'
import { knows } from '#pages/kit/system'
import { askUser, onReturn, useLoad } from '#pages/kit/ui'
import { setTyped } from '#pages/model/chats'
import { messageOf } from '#shared/base'
import type { MySkill, SkillAgent, SkillResult } from '#shared/library/items'
import { HARNESS_CAPS } from '#shared/programs/harness'
import { useProjectRoots } from '../catalog/projects.ts'
import { editsOf, keyOf, placeOf, withoutRepeats } from './my-skill.ts'

interface Pending {
  key: string
  agent: SkillAgent
}

/** The user's own skills and what can be done with them. Each change is told, and the list is read anew after it. */
export function useMySkills(tell: (text: string) => void) {
  const roots = useProjectRoots()
  const load = useLoad(
    useCallback(async () => withoutRepeats((await yelto.skillsList(roots)) ?? []), [roots]),
    { watch: onReturn },
  )
  const [pending, setPending] = useState<Pending>()
  const switching = useRef(false)
  const [switchError, setSwitchError] = useState('')

  /** Answers whether it was done. */
  async function change(ask: Promise<SkillResult> | undefined, done: string, failed: string): Promise<boolean> {
    if (!ask) return false
    let ok = false
    try {
      const reply = await ask
      ok = reply.ok
      tell(reply.ok ? [done, reply.warning].filter(Boolean).join(' ') : reply.error || `${failed}.`)
    } catch (error) {
      tell(`${failed}: ${messageOf(error)}`)
    }
    await load.reload()
    return ok
  }

  async function setVisible(skill: MySkill, agent: SkillAgent, enabled: boolean) {
    if (switching.current || !knows('skillsSetVisibility')) return
    switching.current = true
    setPending({ key: keyOf(skill), agent })
    setSwitchError('')
    const agentName = HARNESS_CAPS[agent].short
    let note = `${agentName}: скилл «${skill.slug}» ${enabled ? 'включён' : 'выключен'}.`
    if (agent === 'codex') note += ' Для текущей сессии Codex нужен перезапуск.'
    try {
      const reply = await yelto.skillsSetVisibility({ ...placeOf(skill), agent, enabled })
      if (!reply.ok) {
        note = reply.error || 'Не удалось переключить скилл.'
        setSwitchError(note)
      }
    } catch (error) {
      note = messageOf(error)
      setSwitchError(note)
    }
    await load.reload()
    tell(note)
    switching.current = false
    setPending(undefined)
  }

  async function remove(skill: MySkill) {
    const { slug, dir, codexInstalled, codexDrifted, workspaceId } = skill
    const same = codexDrifted ? ', если текст в ней тот же' : ''
    const copy = codexInstalled ? `, вместе с копией для Codex${same}` : ''
    const text = `Удалить скилл «${slug}»?\n\nПапка ${dir} будет удалена целиком${copy}. Отменить это нельзя.`
    if (!(await askUser({ text, confirm: 'Удалить', danger: true }))) return
    const { scope, root } = placeOf(skill)
    const isGone = await change(
      yelto.skillsDelete(slug, scope, root, workspaceId),
      `Скилл «${slug}» удалён.`,
      'Не получилось удалить скилл',
    )
    if (isGone) setTyped(editsOf(skill), '')
  }

  const sync = (skill: MySkill) =>
    change(
      yelto.skillsSync(placeOf(skill)),
      `Копия «${skill.slug}» для Codex обновлена.`,
      'Не удалось синхронизировать',
    )

  return { load, pending, error: switchError || load.error, setVisible, remove, sync }
}
