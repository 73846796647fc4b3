export const REMOVE_QUESTION = 'Точно удалить? Чаты, память и скиллы исчезнут, файлы из дома уйдут в ~/.yeltocode/trash'
