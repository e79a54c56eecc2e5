// The gallery without the application around it, which is built in far less time: for tests and pictures.
import { start } from './start.ts';

start().catch(console.error);
