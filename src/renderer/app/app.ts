import { Component } from '@angular/core';
import { RouterOutlet } from '@angular/router';

@Component({ selector: 'cvl-root', imports: [RouterOutlet], template: '<router-outlet />' })
export class App {}
