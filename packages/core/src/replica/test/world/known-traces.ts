// Crossings of changes that once left folders different, brought deleted things back or lost a text. "*" stands for every
// step at which the application can be killed.
export const KNOWN_TRACES: readonly (readonly [what: string, trace: string])[] = [
  ['deleted and restored within one round', 'A write a.md +w1; A calm; A delete a.md; A restore a.md'],
  ['killed between document and file', 'A write a.md +w1; A calm; A write a.md +w2; B round (kill *)'],
  ['a newer text when the feed was forgotten', 'A write a.md +w1; A calm; A write a.md +w2; cloud forget feed'],
  ['moved out of a folder that is deleted here', 'A write F/G/a.md +w1; A calm; A move F/G -> H; B delete F'],
  ['new in a folder that is deleted elsewhere', 'A write F/a.md +w1; A calm; A write F/b.md +w2; B delete F'],
  ['moved out of a folder that is deleted elsewhere', 'A write F/a.md +w1; A calm; B move F/a.md -> a.md; A delete F'],
  [
    'moved into a folder that is deleted elsewhere',
    'A write a.md +w1; A folder F; A calm; B move a.md -> F/a.md; A delete F',
  ],
  [
    'a folder that leaves one kept out',
    'A folder F; A calm; B exclude F; B round; A write F/G/a.md +w1; A round; B round; A move F/G -> G',
  ],
  [
    'removed by another program while the echo of it is on the way',
    'A write a.md +w1; A write b.md +w2; A round; A rm a.md; A round; A watch',
  ],
  ['edited, closed, removed', 'A write a.md +w1; A write b.md +w2; A round; A stop; A rm a.md; A start'],
  [
    'bytes that the cloud has though its answer was lost',
    'A round; A write c.txt +w1; A round (cut 3 lost); A write c.txt +w2',
  ],
  ['killed between a record and its command', 'A write a.md +w1; A round (kill *)'],
  [
    'a rename whose answer was lost, and another after it',
    'A write a.md +w1; A calm; B move a.md -> b.md; B round (cut 2 lost); A round; A move b.md -> G.md; A round',
  ],
  [
    'moved here, moved with a new name there',
    'A write G/a.md +w1; A calm; B move G/a.md -> a.md; A move G/a.md -> b.md; B round [2: A round]',
  ],
  [
    'a folder deleted and made again',
    'A folder H; A write F/G/a.md +w1; A write b.md +w2; A calm; A delete H; A move F -> H; A watch; A round; A round; A delete H/G/a.md; A round',
  ],
  [
    'two folders of one name with one page name',
    'B round; A write G/a.md +w1; A round; A move G -> F; B write F/a.md +w2',
  ],
  ['two new folders of one name, one renamed at once', 'A round; B round; A folder F; B folder F; B move F -> G'],
  [
    'a name needed by the folder that waits for it',
    'A folder G; A calm; A folder F; B move G -> F; B round; A move G -> F/G',
  ],
  [
    'a delete behind a move that cannot go',
    'B folder F; A calm; B delete F; B write F/G/a.md +w1; A folder F/G; A move F/G -> G; A move G -> F/G',
  ],
  [
    'one new name on two devices, edited while closed',
    'A write b.md +w1; A calm; A move b.md -> a.md; B stop; B write b.md +w2; B move b.md -> a.md',
  ],
  ['the same edit by another program on two devices', 'A write a.md +w1; A calm; A save a.md +w2; B save a.md +w2'],
  [
    'moved into a folder that is kept out',
    'A write c.txt +w1; A folder F; A calm; B exclude F; A move c.txt -> F/c.txt',
  ],
  [
    'set aside for an old item of the feed',
    'A round; A write a.md +w2; B write a.md +w4; A delete a.md; B round [2: A round]',
  ],
  ['edited by another program, killed after the notice', 'A write a.md +w1; A calm; A save a.md +w2; A watch (kill *)'],
  ['killed after the relay had settled', 'A write a.md +w1; A calm; A write a.md +w2; B round (kill *)'],
  ['made by another program and written here at once', 'A round; A save a.md +w1; A write a.md +w2'],
  ['removed, then its folder renamed', 'A write F/a.md +w1; A calm; A rm F/a.md; A move F -> H'],
  ['made by another program, then its folder renamed', 'A folder F; A calm; A save F/a.md +w1; A move F -> H'],
  [
    'removed by another program, made again here',
    'A write a.md +w1; A write b.md +w3; A calm; A rm a.md; A write a.md +w2',
  ],
  [
    'a refused rename that is given up',
    'A write F/a.md +w1; A write G/a.md +w2; A calm; B move G -> H; A move F -> H; B move F -> G',
  ],
  ['edited, and its folder renamed, by another program', 'A write F/a.md +w1; A calm; B save F/a.md +w2; B mv F -> H'],
  [
    'folders swapped, read as a whole',
    'A write F/a.md +w1; A write G/a.md +w2; A calm; A swap F -> G; A restart; A round; cloud forget feed',
  ],
  [
    'deleted here, made anew, restored in the cloud',
    'A write a.md +w1; A calm; B delete a.md; B round; B write a.md +w2; cloud restore there +w9',
  ],
  [
    'a folder gone while closed, another in its place',
    'A write G/a.md +w7; A write F/a.md +w8; A calm; A stop; A delete F; A move G -> F; A write F/a.md +w12',
  ],
  [
    'saved by another program while the text of the cloud arrives',
    'A write F/a.md +w3; A calm; B write F/a.md +w6; A write F/a.md +w11; B write F/G/a.md +w13; A save F/a.md +w15',
  ],
  [
    'written by another program and at once here',
    'A write b.md +w1; A open b.md; A replace b.md +w6; A write b.md +w12',
  ],
  ['the last folder of all, gone with its disk', 'B folder F; A calm; B unmount; B round'],
  [
    'a canvas drawn on here and there',
    'A write d.excalidraw +w1; A calm; B write d.excalidraw +w2; A save d.excalidraw +w3',
  ],
  ['an inode that is used again', 'A write F/a.md +w1; A write b.md +w2; A calm; A rm F; A mkdir G; A watch'],
];
