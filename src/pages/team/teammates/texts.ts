import { trashOf } from '#pages/team/chats'

export const removeQuestion = (home: string): string =>
  `Точно удалить? Чаты, память и скиллы исчезнут, файлы из дома уйдут в ${trashOf(home)}`
