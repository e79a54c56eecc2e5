/*
 * Offers pathLabel to templates as a pure pipe, run again when its input changes.
 */
import { Pipe, type PipeTransform } from '@angular/core';
import { pathLabel } from './files.ts';

@Pipe({ name: 'pathLabel' })
export class PathLabelPipe implements PipeTransform {
  transform = pathLabel;
}
