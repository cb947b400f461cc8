// Only an extension can set the zoom of a page. The program runs its commands here.
