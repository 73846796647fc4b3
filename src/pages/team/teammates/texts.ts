import { filesLeave } from '#pages/team/chats'
import type { TeammateAgent } from '#shared/team/teammates'

export const removeQuestion = ({ id, home }: Pick<TeammateAgent, 'id' | 'home'>): string =>
  `Точно удалить? Чаты, память и скиллы исчезнут, файлы из дома ${filesLeave(id, home)}`
