import { readFileSync } from 'node:fs';

// Stands in for PowerShell, which Wine doesn't have. It answers only the folder dialog, with the content of a file. Each
// answer ends with a point.
const script = process.argv.at(-1);
if (!script?.includes('FolderBrowserDialog')) process.exit(1);
process.stdout.write(`${readFileSync('C:\\chosen-folder.txt').toString('base64')}.`);
