const OPENINGS: readonly (readonly [moves: string, name: string])[] = [
  ['e4', 'Дебют королевской пешки'],
  ['d4', 'Дебют ферзевой пешки'],
  ['c4', 'Английское начало'],
  ['Nf3', 'Дебют Рети'],
  ['f4', 'Дебют Берда'],
  ['b3', 'Дебют Ларсена'],
  ['g3', 'Королевское фианкетто'],
  ['e4 e5', 'Открытая игра'],
  ['e4 e5 Nf3 Nc6', 'Открытая игра'],
  ['e4 e5 Nf3 Nc6 Bb5', 'Испанская партия'],
  ['e4 e5 Nf3 Nc6 Bb5 a6', 'Испанская партия, защита Морфи'],
  ['e4 e5 Nf3 Nc6 Bb5 Nf6', 'Испанская партия, берлинская защита'],
  ['e4 e5 Nf3 Nc6 Bc4', 'Итальянская партия'],
  ['e4 e5 Nf3 Nc6 Bc4 Bc5', 'Итальянская партия, джуоко пиано'],
  ['e4 e5 Nf3 Nc6 Bc4 Bc5 b4', 'Гамбит Эванса'],
  ['e4 e5 Nf3 Nc6 Bc4 Nf6', 'Защита двух коней'],
  ['e4 e5 Nf3 Nc6 d4', 'Шотландская партия'],
  ['e4 e5 Nf3 Nc6 Nc3', 'Партия трёх коней'],
  ['e4 e5 Nf3 Nc6 Nc3 Nf6', 'Партия четырёх коней'],
  ['e4 e5 Nf3 Nf6', 'Русская партия'],
  ['e4 e5 Nf3 d6', 'Защита Филидора'],
  ['e4 e5 f4', 'Королевский гамбит'],
  ['e4 e5 f4 exf4', 'Принятый королевский гамбит'],
  ['e4 e5 Nc3', 'Венская партия'],
  ['e4 e5 Bc4', 'Дебют слона'],
  ['e4 e5 d4 exd4', 'Центральный дебют'],
  ['e4 c5', 'Сицилианская защита'],
  ['e4 c5 Nf3 d6 d4 cxd4 Nxd4 Nf6 Nc3 a6', 'Сицилианская защита, вариант Найдорфа'],
  ['e4 c5 Nf3 d6 d4 cxd4 Nxd4 Nf6 Nc3 g6', 'Сицилианская защита, вариант дракона'],
  ['e4 c5 Nf3 Nc6 d4 cxd4 Nxd4 Nf6 Nc3 e5', 'Сицилианская защита, вариант Свешникова'],
  ['e4 c5 c3', 'Сицилианская защита, вариант Алапина'],
  ['e4 c5 Nc3', 'Сицилианская защита, закрытый вариант'],
  ['e4 e6', 'Французская защита'],
  ['e4 e6 d4 d5 Nc3 Bb4', 'Французская защита, вариант Винавера'],
  ['e4 e6 d4 d5 e5', 'Французская защита, вариант с 3.e5'],
  ['e4 c6', 'Защита Каро — Канн'],
  ['e4 d5', 'Скандинавская защита'],
  ['e4 d6', 'Защита Пирца — Уфимцева'],
  ['e4 g6', 'Современная защита'],
  ['e4 Nf6', 'Защита Алехина'],
  ['d4 d5', 'Дебют ферзевой пешки'],
  ['d4 d5 c4', 'Ферзевый гамбит'],
  ['d4 d5 c4 dxc4', 'Принятый ферзевый гамбит'],
  ['d4 d5 c4 e6', 'Отказанный ферзевый гамбит'],
  ['d4 d5 c4 c6', 'Славянская защита'],
  ['d4 d5 Bf4', 'Лондонская система'],
  ['d4 d5 Nf3 Nf6 Bf4', 'Лондонская система'],
  ['d4 Nf6 Bf4', 'Лондонская система'],
  ['d4 Nf6 Nf3 d5 Bf4', 'Лондонская система'],
  ['d4 Nf6', 'Индийская защита'],
  ['d4 Nf6 c4 g6', 'Староиндийская защита'],
  ['d4 Nf6 c4 g6 Nc3 d5', 'Защита Грюнфельда'],
  ['d4 Nf6 c4 e6 Nc3 Bb4', 'Защита Нимцовича'],
  ['d4 Nf6 c4 e6 Nf3 b6', 'Новоиндийская защита'],
  ['d4 Nf6 c4 e6 g3', 'Каталонское начало'],
  ['d4 Nf6 c4 c5 d5 b5', 'Волжский гамбит'],
  ['d4 f5', 'Голландская защита'],
  ['c4 e5', 'Английское начало, обращённая сицилианская'],
  ['c4 c5', 'Английское начало, симметричный вариант'],
  ['Nf3 d5', 'Дебют Рети'],
]

/** Only the first moves count; the longest row has ten. */
const OPENING_MOVES = 12

/** Whether a known opening goes on after these moves. */
export function isInBook(sanMoves: readonly string[]): boolean {
  const played = `${sanMoves.join(' ')} `
  return OPENINGS.some(([moves]) => moves.startsWith(played))
}

/** The name of the longest known opening with which the game begins, or an empty text. */
export function openingName(sanMoves: readonly string[]): string {
  const played = `${sanMoves.slice(0, OPENING_MOVES).join(' ').replace(/[+#]/g, '')} `
  let longest: readonly [string, string] = ['', '']
  for (const row of OPENINGS) {
    if (row[0].length > longest[0].length && played.startsWith(`${row[0]} `)) longest = row
  }
  return longest[1]
}
