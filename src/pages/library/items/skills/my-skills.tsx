import { useState } from 'react'
import { knows } from '#pages/kit/system'
import { Button, EmptyState, Hint, Notice, Progress } from '#pages/kit/ui'
import type { MySkill, SkillReach, SkillSaved } from '#shared/library/items'
import { keyOf, nameOf, placeOf } from './my-skill.ts'
import { reachSummary } from './reach.ts'
import { SkillCard } from './skill-card.tsx'
import { SkillReachModal } from './skill-reach-modal.tsx'
import { SkillWizard } from './skill-wizard.tsx'
import { useMySkills } from './use-my-skills.ts'

type Dialog = { kind: 'create' } | { kind: 'edit' | 'reach'; skill: MySkill }

const savedNote = ({ slug, warning }: Extract<SkillSaved, { ok: true }>, isNew: boolean): string =>
  [
    isNew
      ? `Скилл «${slug}» создан. Claude увидит файл сразу; Codex гарантированно обновит список в новой сессии.`
      : `Скилл «${slug}» сохранён. Codex перечитает обновление в новой сессии.`,
    warning,
  ]
    .filter(Boolean)
    .join(' ')

const reachNote = (skill: MySkill, reach: SkillReach): string =>
  reach.mode === 'selected'
    ? `Скилл «${nameOf(skill)}» теперь только там, где отмечено: ${reachSummary(reach)}. Уже открытые терминалы подхватят правило после перезапуска.`
    : `Скилл «${nameOf(skill)}» снова работает везде. Уже открытые терминалы увидят его после перезапуска.`

/** The skills in the user's own folders and in those of his projects. */
export function MySkills({ onToast }: { onToast(text: string): void }) {
  const { load, pending, error, setVisible, remove, sync } = useMySkills(onToast)
  const [dialog, setDialog] = useState<Dialog>()
  const close = () => setDialog(undefined)

  function finish(note: string) {
    close()
    void load.reload()
    onToast(note)
  }

  if (!knows('skillsList')) {
    return (
      <EmptyState icon="plugin" title="Нужна свежая версия приложения">
        Мастер скиллов появился в новой версии YeltoCode — обновите приложение.
      </EmptyState>
    )
  }

  const skills = load.value ?? []
  return (
    <>
      <div className="lib-bar">
        <Button kind="primary" icon="plus" onClick={() => setDialog({ kind: 'create' })}>
          Создать скилл
        </Button>
        <Hint>
          Файлы остаются установленными, а доступ Claude и Codex переключается отдельно. Codex перечитывает список в
          новой сессии.
        </Hint>
      </div>
      {error && <Notice kind="fail">{error}</Notice>}
      {!load.value && load.loading && <Progress>Ищем ваши скиллы…</Progress>}
      {load.value?.length === 0 && (
        <EmptyState icon="plugin" title="Своих скиллов пока нет">
          Опишите задачу словами — получится скилл, который увидят все ваши агенты. Например: «разбор пул-реквестов»,
          «наш стиль коммитов», «как деплоить этот проект».
        </EmptyState>
      )}
      {skills.length > 0 && (
        <div className="lib-grid lib-grid-wide">
          {skills.map((skill) => (
            <SkillCard
              key={keyOf(skill)}
              skill={skill}
              pending={pending?.key === keyOf(skill) ? pending.agent : undefined}
              locked={pending !== undefined || !knows('skillsSetVisibility')}
              onSwitch={(agent, on) => setVisible(skill, agent, on)}
              onReach={() => setDialog({ kind: 'reach', skill })}
              onEdit={() => setDialog({ kind: 'edit', skill })}
              onSync={() => sync(skill)}
              onDelete={() => remove(skill)}
              onOpenFolder={() => yelto.skillsOpen(placeOf(skill))}
            />
          ))}
        </div>
      )}
      {dialog?.kind === 'reach' && (
        <SkillReachModal
          skill={dialog.skill}
          onSaved={(reach) => finish(reachNote(dialog.skill, reach))}
          onClose={close}
        />
      )}
      {(dialog?.kind === 'create' || dialog?.kind === 'edit') && (
        <SkillWizard
          edit={dialog.kind === 'edit' ? dialog.skill : undefined}
          onSaved={(reply) => finish(savedNote(reply, dialog.kind === 'create'))}
          onClose={close}
        />
      )}
    </>
  )
}
