/** The move that a card of the hand makes: an attack, or a defence against the selected card or the first possible. */
export function moveOfCard(legal: readonly string[], card: string, selected?: string): string | undefined {
  const attack = `attack:${card}`
  if (legal.includes(attack)) return attack
  return legal.find((move) =>
    selected ? move === `defend:${selected}:${card}` : move.startsWith('defend:') && move.endsWith(`:${card}`),
  )
}

interface Situation {
  isOver: boolean
  attacks: boolean
  taking: boolean
  myTurn: boolean
}

export function stateLine({ isOver, attacks, taking, myTurn }: Situation): string {
  if (isOver) return ''
  if (taking) return attacks ? 'Соперник берёт — можно подкинуть' : 'Вы берёте'
  if (attacks) return myTurn ? 'Вы нападаете' : 'Соперник отбивается…'
  return myTurn ? 'Отбивайтесь: выберите карту' : 'Соперник ходит…'
}
