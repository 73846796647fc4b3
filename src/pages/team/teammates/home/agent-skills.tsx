import type { AgentSkillEntry, TeammateAgent } from '#shared/team/teammates'
import type { HomeFolder } from './folder.ts'
import { HomeFiles } from './home-files.tsx'

const template = (slug: string) => `---
name: ${slug}
description: Что делает этот скилл — одной строкой
---

1. Первый шаг.
2. Второй шаг.
`

const SKILLS: HomeFolder<AgentSkillEntry> = {
  texts: {
    title: 'Скиллы',
    add: 'Новый скилл',
    newName: 'Имя нового скилла',
    placeholder: 'release-check',
    loading: 'Читаю скиллы…',
    empty: 'Скиллов пока нет.',
    emptyHint: 'Когда агент найдёт процедуру, которую стоит запомнить, он запишет её сюда сам.',
    remove: 'Удалить скилл',
    choose: 'Выберите скилл слева.',
    chooseHint:
      'Скиллы — файлы в домашней папке агента. Он читает их в начале каждого чата и пишет новые, когда процедуру стоит сохранить.',
    discard: 'В открытом скилле есть несохранённые правки. Отбросить их?',
    overwrite: 'Пока вы правили скилл, он изменился: возможно, его дописал агент. Записать вашу версию поверх?',
    removeQuestion: (slug) => `Удалить скилл «${slug}»? Папка skills/${slug} исчезнет.`,
  },
  list: (agentId) => yelto.agentSkillsList(agentId),
  read: (agentId, slug) => yelto.agentSkillRead(agentId, slug),
  write: (agentId, slug, text) => yelto.agentSkillWrite(agentId, slug, text),
  remove: (agentId, slug) => yelto.agentSkillDelete(agentId, slug),
  nameOf: ({ slug }) => slug,
  // Cyrillic letters stay, so that the main process can say what is wrong with them.
  newName: (typed) =>
    typed
      .trim()
      .toLowerCase()
      .replace(/[^a-z0-9а-яё-]+/g, '-')
      .replace(/^-+|-+$/g, ''),
  newText: template,
  heading: (slug) => `${slug}/SKILL.md`,
  row: ({ slug, name, description, path }) => ({
    tooltip: path,
    view: (
      <span className="ui-item-text">
        <span>{name}</span>
        {description && <small>{description}</small>}
        <code>skills/{slug}/SKILL.md</code>
      </span>
    ),
  }),
}

interface AgentSkillsProps {
  agent: Pick<TeammateAgent, 'id'>
  onChange(): void
}

export const AgentSkills = ({ agent, onChange }: AgentSkillsProps) => (
  <HomeFiles folder={SKILLS} agentId={agent.id} onChange={onChange} />
)
