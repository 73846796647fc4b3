export { askBot, askChessScore } from './ask.ts'
