export { startBrowser, type BrowserHost, type BrowserOptions } from './browser.ts';
export * from './child.ts';
export type { Stop } from './common.ts';
export { DesktopError, type DesktopErrorCode } from './desktop-error.ts';
export { fileAnswer } from './file-answer.ts';
export { claimInstance, startAgain, type Claim } from './instance.ts';
export { openKeychain, type Keychain } from './keychain.ts';
export { drawMenuBar, type ItemState, type Menu, type MenuBar, type MenuEntry } from './menubar.ts';
export { openOrigin, type Answer, type Ask, type Origin, type Scheme, type SchemeServer } from './origin.ts';
export { pageScript } from './page-script.ts';
export type { Box, Placement, Size } from './placement.ts';
export type { Trouble } from './loader.ts';
export type { AppWindow, EditCommand, WindowOptions } from './window.ts';
export type { Caller, Wire } from './wire.ts';
export {
  answerQuestions,
  askChoice,
  askPath,
  type Answerer,
  type ChoiceQuestion,
  type FileKinds,
  type PathQuestion,
} from './questions.ts';
export { openFile, openOutside, revealFile, takeLinks } from './system.ts';
